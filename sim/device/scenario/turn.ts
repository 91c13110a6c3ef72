import type { HistoryRow } from "#shared/chat-history.ts";
import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import type { Batch } from "./batches.ts";
import type { ComputerStep, Drop } from "./steps.ts";

export type TurnIds = {
  sessionId: string;
  agentId: string;
  turnId: string;
  /** What the user wrote; a turn that the device starts by itself has none. */
  user?: UserMessage;
};

export type UserMessage = {
  text: string;
  clientMsgId?: string;
  replyToItemId?: string;
  attachments?: unknown;
  media?: unknown;
  context?: unknown;
  quotes?: unknown;
};

export type Steer = { id: string; text: string; clientMsgId: string; row: HistoryRow };

/** What a playing turn wants next from whoever plays it. */
export type Beat =
  | { socket: "chat" | "events"; frame: ChatEvent }
  | { pause: number }
  | { hold: string }
  | { answer: "approval" | "clarify"; choices: string[] }
  | { drop: Drop }
  /** Resumed when it has settled. */
  | { until: Promise<unknown> }
  /** Resumed with what the computer says, as JSON. */
  | { computer: ComputerStep };

/** A turn played beat by beat. An `answer` beat is resumed with the answer's text. */
export type Play = Generator<Beat, void, string | undefined>;

/** A turn under way: what has been sent and what is stored of it. */
export type Turn = TurnIds & {
  now: () => number;
  plainText: boolean;
  /** Texts leave in one piece, for turns that nobody watches. */
  unwatched: boolean;
  /** Counts rows and writes. */
  counters: { row: number; write: number };
  startedAt: number;
  fanout: number;
  streamed: number;
  index: number;
  items: number;
  phase: string;
  toolName: string;
  text: string;
  /** Stores what was said since the running text was last stored. */
  storeText: () => void;
  rows: HistoryRow[];
  host: HistoryRow;
  steers: Steer[];
  /** What the session's agent has handed on, in this turn and before. */
  batches: Batch[];
  waiting: { kind: "approval" | "clarify"; id: string; itemId: string } | null;
  over: boolean;
};

export function openTurn(
  ids: TurnIds,
  now: () => number,
  options: { plainText?: boolean; unwatched?: boolean; counters?: Turn["counters"]; batches?: Batch[] } = {},
): Turn {
  const turn = {
    ...ids,
    now,
    plainText: options.plainText ?? false,
    unwatched: options.unwatched ?? false,
    counters: options.counters ?? { row: 0, write: 0 },
    startedAt: now(),
    fanout: 0,
    streamed: 0,
    index: 0,
    items: 0,
    phase: "",
    toolName: "",
    text: "",
    storeText: () => {},
    rows: [],
    steers: [],
    batches: options.batches ?? [],
    waiting: null,
    over: false,
  } as Omit<Turn, "host"> as Turn;
  if (ids.user) storeUserMessage(turn, ids.user);
  turn.host = storeRow(turn, { role: "assistant", status: "streaming", content: "", started_at: turn.startedAt });
  return turn;
}

/** Where rows go: the turn that they belong to, and the numbers of the device. */
export type Shelf = Pick<Turn, "turnId" | "counters" | "now" | "rows">;

export function storeRow(turn: Shelf, fields: Partial<HistoryRow> & Pick<HistoryRow, "role" | "status">): HistoryRow {
  const id = ++turn.counters.row;
  const write = ++turn.counters.write;
  const row: HistoryRow = {
    id,
    turn_id: turn.turnId,
    visible: true,
    created_at: new Date(turn.now()).toISOString(),
    created_seq: write,
    updated_seq: write,
    ...fields,
  };
  if (row.kind) row.activity_id = id;
  turn.rows.push(row);
  return row;
}

/** Stores changes of a row together with how far the stream had come. */
export function changeRow(turn: Turn, row: HistoryRow, changes: Partial<HistoryRow>): void {
  Object.assign(row, changes, { updated_seq: ++turn.counters.write, last_fanout_seq: turn.fanout });
}

export function storeUserMessage(turn: Shelf, message: UserMessage): HistoryRow {
  return storeRow(turn, {
    role: "user",
    status: "done",
    content: message.text,
    ...(message.clientMsgId !== undefined && { client_msg_id: message.clientMsgId }),
    ...(message.replyToItemId !== undefined && { reply_to_item_id: message.replyToItemId }),
    ...(message.attachments !== undefined && { attachments: message.attachments }),
    ...(message.media !== undefined && { media: message.media }),
    ...(message.context !== undefined && { context: message.context }),
    ...(message.quotes !== undefined && { quotes: message.quotes }),
  });
}

const NOT_STREAMED: ReadonlySet<ChatFrameType> = new Set(["turn.start", "turn.end", "error"]);

/** The turn's next frame on the chat socket. */
export function chatFrame(turn: Turn, type: ChatFrameType, data: Record<string, unknown> = {}): Beat {
  const frame: ChatEvent = { type, turn_id: turn.turnId, ts: turn.now(), fanout_seq: ++turn.fanout, data };
  if (!NOT_STREAMED.has(type)) frame.seq = ++turn.streamed;
  return { socket: "chat", frame };
}

/** The same turn as the account's event socket tells it. */
export function accountFrame(turn: Turn, type: ChatFrameType, data: Record<string, unknown> = {}): Beat {
  const scope = { session_id: turn.sessionId, agent_id: turn.agentId };
  return { socket: "events", frame: { type, turn_id: turn.turnId, ts: turn.now(), data: { ...scope, ...data } } };
}

export function* enterPhase(turn: Turn, phase: string, toolName = ""): Play {
  if (turn.phase === phase && turn.toolName === toolName) return;
  turn.phase = phase;
  turn.toolName = toolName;
  yield accountFrame(turn, "turn.progress", { phase, ...(toolName && { tool_name: toolName }) });
}

export type Place = { item_id: string; index: number };

/** The identity and the place of a new item of the turn. */
export function nextItem(turn: Turn): Place {
  return { item_id: `i${++turn.items}`, index: turn.index++ };
}
