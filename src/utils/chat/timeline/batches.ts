import type { AppActivity, ChatAttachment, Message, MessagePatch } from "./records.ts";

export type AttachmentUpsert = { attachment: ChatAttachment; turnId?: string; hostId?: string };

export type ActiveTurnMeta = {
  turnId: string;
  startedAt: number | "unknown";
  /** Absent when the device says nothing of it. */
  awaitingInteraction?: boolean;
  awaitingQuestionItemId?: string;
  /** The fan-out number that the snapshot reaches. */
  liveSeq?: number;
};

/** One row of a stored page or delta that belongs to a turn's host. */
export type TurnItem = {
  turnId: string;
  activity: AppActivity;
  /** State of a host that has to be made for the row. */
  hostStatus?: "streaming" | "done" | "error";
  /** The row was superseded and leaves. */
  tombstone?: boolean;
  turn?: MessagePatch;
};

export type SteerFact = {
  turnId: string;
  steerId: string;
  text: string;
  clientMsgId?: string;
  phase: "admitted" | "applied" | "dropped";
  index?: number;
  lastFanoutSeq?: number;
};

/**
 * One streamed increment. Keep them as they came, one for each frame: what a replay repeats is told by the number
 * of each. Text without an item is the reply's whole body, as older devices send it.
 */
export type ActivityDelta = {
  kind?: "text" | "thinking";
  itemId?: string;
  turnId?: string;
  index?: number;
  text: string;
  startedAt?: number;
  /** The frame's fan-out number. */
  lastFanoutSeq?: number;
};

/** The window of messages that a conversation keeps in memory. */
export type WindowContext = { maxRows: number; preserveTurnId?: string; currentTurnId?: string };

/** Live frames, replayed ones and the store's own decisions, all about one host. */
export type LiveBatch = {
  source: "live" | "resume" | "local";
  host?: { id: string; create?: Message };
  turn?: MessagePatch;
  /** Written over the host whatever its state, to settle it for good. */
  replace?: MessagePatch;
  items?: AppActivity[];
  started?: AppActivity;
  completed?: {
    startRow: AppActivity;
    patch: { text?: string; finishedAt?: number; canonicalOmitted?: boolean; lastFanoutSeq?: number };
  };
  deltas?: ActivityDelta[];
  /** The device took back what the turn had said up to this frame; the answer starts over. */
  withdrawText?: { lastFanoutSeq?: number };
  reopen?: string[];
  seal?: { at?: number; aborted?: boolean; text?: boolean; tools?: boolean };
  steer?: SteerFact;
  approvalSettled?: string;
  clarifySettled?: string;
  approvalContinuation?: boolean;
  attachmentUpserts?: AttachmentUpsert[];
  approvalReply?: { turnId: string; state: "pending" | "unmatched" | "none"; clientMsgId: string };
  replyInTurn?: string;
  replyToQuestionItemId?: string;
};

/** Stored rows: a page of messages, a page of one turn's rows, or what changed since. */
export type HistoryBatch = {
  source: "delta" | "pagination";
  messages?: Message[];
  turnItems?: TurnItem[];
  /** Cards that the device stored as rows of their own. */
  attachmentUpserts?: AttachmentUpsert[];
  truncated?: boolean;
  page?: "around" | "older" | "newer" | "latest";
  /** What the device holds beyond this page. */
  more?: { older?: boolean; newer?: boolean };
  appended?: Message[];
  activeTurn?: ActiveTurnMeta | null;
  activityPage?: { turnId: string; complete: boolean; truncated: boolean };
  context?: WindowContext;
};

/** What the store knows of running and ended turns and the stored page can't. */
export type LiveKnowledge = {
  /** The user's messages whose sends are in flight. */
  sendingMessageIds?: ReadonlySet<string>;
  recentlyEndedTurnIds?: ReadonlySet<string>;
  /** Turns that had ended when the page was asked for. */
  endedBeforePage?: ReadonlySet<string>;
  /** A turn that the device gave up while idle and whose shown output the store keeps. */
  keptReclaimedTurnId?: string;
  /** Summaries of scheduled tasks that were appended after a turn, in order. */
  flushedCron?: { ids: string[]; afterMsgId?: string; afterTurnId?: string };
};

/** The newest stored page, merged over what the screen already shows of it. */
export type TailBatch = {
  source: "tail";
  snapshot: Message[];
  turnItems?: TurnItem[];
  truncated?: boolean;
  more?: { older?: boolean };
  activeTurn?: ActiveTurnMeta | null;
  context?: WindowContext;
  live?: LiveKnowledge;
};

/** The one input of the timeline reducer. */
export type TimelineBatch = LiveBatch | HistoryBatch | TailBatch;
