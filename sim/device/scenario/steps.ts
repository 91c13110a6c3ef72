import type { ReplyCards, ToolSource } from "#shared/chat-history.ts";

/** A text leaves in pieces of `chunk` characters, one each `every` milliseconds; a hold stops after `holdAfter` pieces. */
type Streamed = { chunk?: number; every?: number; hold?: string; holdAfter?: number };

/** How a connection ends: without a word, with a close frame, or silently, while it still looks open. */
export type Drop = {
  how: "cut" | "close" | "half-open";
  socket?: "chat" | "events" | "all";
  /** The close code of "close". */
  code?: number;
  /** How many further connections are refused. */
  refuse?: number;
};
type DropStep = { drop: Drop["how"] } & Omit<Drop, "how">;

/** A task for a sub-agent. Its log comes line by line while it takes its time; a hold stops in the middle of it. */
type Delegated = { goal: string; takes?: number; status?: string; preview?: string; log?: string[]; hold?: string };

/** Something on the owner's computer. `on` names what is meant there; "{library}" stands for a site that only it reaches. */
export type ComputerStep = {
  computer: string;
  params?: Record<string, unknown>;
  on?: string;
  within?: number;
  label?: string;
  /** How it goes on, by what the computer has said. Only scripts of the device's own have this. */
  reads?: (answer: Record<string, unknown>) => Step[];
};

export type Step =
  | ({ think: string } & Streamed)
  /** With `omit` the item completes without its text, which only the finished message carries. */
  | ({ say: string; omit?: boolean } & Streamed)
  | {
      tool: string;
      args?: Record<string, unknown>;
      takes?: number;
      /** "{agent}" stands for the id of the agent that is asked. */
      result?: string;
      status?: "success" | "error";
      source?: ToolSource;
      label?: string;
      /** The service that was called, and why it couldn't be. */
      provider?: string;
      connectorError?: Record<string, unknown>;
    }
  /** Calls a tool of an outside service, which works only with an account that the chat may use. */
  | {
      uses: string;
      action: string;
      args?: Record<string, unknown>;
      result: string;
      /** How it goes on when that worked, and when it didn't. */
      works?: Step[];
      otherwise?: Step[];
    }
  /** Looks through a camera that the chat was given. Without one it goes on with other steps. */
  | { sees: string; otherwise: Step[] }
  | ComputerStep
  | { todo: [string, "pending" | "in_progress" | "completed"][] }
  | { delegate: Delegated[]; by?: "delegation" | "agent_call" }
  /** The turn goes on with the steps of the answer, in lower case, or with those of "else". A card can say what is at stake. */
  | { approve: string; card?: ReplyCards; on: Record<string, Step[]> }
  | { ask: string; on: Record<string, Step[]> }
  /** A payload whose `call_id` is "last" belongs to the last tool that the turn has called. */
  | { card: Record<string, unknown> }
  /** Cards that belong to the reply as a whole; each takes the place of its earlier form. */
  | { show: ReplyCards }
  /** Files that the answer delivers. */
  | { make: { path: string; size: number }[] }
  | { compact: "succeeded" | "failed"; takes?: number }
  | { reset: true }
  | DropStep
  | { hold: string }
  | { wait: number }
  | { fail: { code: string; message?: string; recoverable?: boolean; reason?: string } }
  | { end: "stop" | "length" | "interrupt" | "error" }
  /** What the device finds out decides how it goes on. Only scripts of its own have such a step. */
  | { look: () => Promise<Step[]> }
  /** The device does something at this point. Only scripts of its own have such a step. */
  | { act: () => void }
  /** Sent exactly as it stands here. */
  | { frame: Record<string, unknown> };

export type DeviceTraits = {
  contractVersion?: number;
  /** False: rows of a turn appear in the history only when it has ended. */
  storesWhileRunning?: boolean;
  /** Increments without items, as older devices send them. */
  plainText?: boolean;
  /** Stamps every history answer and account event with a history generation. */
  strictHistory?: boolean;
  /** How many resumes are answered "not ready" first. */
  notReady?: number;
  noAcks?: boolean;
  /** After a power cut it still lists the turn that it was at, although nothing goes on with it. */
  listsLostTurns?: boolean;
  /** Doesn't tell of the running turns by itself. */
  noSnapshots?: boolean;
  /** Keeps no selection of connectors for a conversation, only switches, as older devices do. */
  switchesOnly?: boolean;
  /** How far it is with what the cloud teaches its agents about services. */
  guideStatus?: Record<string, unknown>;
  features?: string[];
};

/** Without words of the user it is a turn that the device began by itself. */
export type StoredTurn = { user?: string; quotes?: Record<string, unknown>[]; steps: Step[] };

export type StoredSession = {
  agent: string;
  id?: string;
  title?: string;
  turns?: StoredTurn[];
  isPinned?: boolean;
  /** Generated short turns that stand before `turns`. */
  filler?: number;
};

export type Scenario = {
  name: string;
  device?: DeviceTraits;
  /** One, called Tolv, when none is named. */
  agents?: { id: string; name: string; isMain?: boolean }[];
  sessions?: StoredSession[];
  /** What lies on the device when it is new: texts by their paths. */
  files?: Record<string, string>;
  /** Its agents look into the home for what no entry answers; otherwise they repeat the question. */
  looksUp?: boolean;
  /**
   * A message plays the first unused entry whose `when` stands in it, or all its parts around " + "; `repeat` keeps an
   * entry usable.
   */
  turns: { when?: string; steps: Step[]; repeat?: boolean }[];
};
