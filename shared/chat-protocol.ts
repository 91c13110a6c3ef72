import { count, type Reader, time } from "./readers.ts";

/**
 * What client and device say to each other about chat: limits, names and frames. Both ends build on these
 * records; how each end reacts to them is its own.
 */
export const CHAT_CONTRACT_VERSION = 4;
export const CHAT_CONTRACT_HEADER = "X-Morvane-Chat-Contract";
export const CHAT_UI_CONTRACT_VERSION_QUERY = "contract_version";
export const SERVER_CONTRACT_HEADER = "x-morvane-server-contract-version";

export const CONTRACT_MISMATCH_CLOSE_CODE = 4426;
export const TERMINAL_CLOSE_CODES: ReadonlySet<number> = new Set([CONTRACT_MISMATCH_CLOSE_CODE]);

const WIRE_ID_MAX_CHARS = 512;
export const LIFECYCLE_TURN_ID_MAX_CHARS = 128;
export const MAX_CLIENT_MSG_ID_CHARS = 128;
export const CLIENT_MSG_ID_PATTERN = /^[A-Za-z0-9._:-]+$/;
const ITEM_ID_MAX_CHARS = 160;

export const CHAT_TURN_INTENT_CONSTRAINTS = {
  text: { nonEmpty: true, maxBytes: 32_768 },
  client_msg_id: { maxBytes: 128 },
  question_item_id: { maxBytes: 160, ascii: true },
} as const;

/** How long an ended turn is remembered, so that late frames don't bring it back. */
export const ENDED_TURN_MEMORY_MS = 120_000;

/** An id as it may stand on the wire; undefined when it is none. */
export function boundedId(value: unknown, maxChars = WIRE_ID_MAX_CHARS): string | undefined {
  return typeof value === "string" && value !== "" && value.length <= maxChars ? value : undefined;
}

/** The id of an item within its turn. */
export function isItemId(value: unknown): value is string {
  return boundedId(value, ITEM_ID_MAX_CHARS) !== undefined && !/\p{Cc}/u.test(value as string);
}

export const itemId: Reader<string> = (value) => (isItemId(value) ? value : undefined);

/** Places in a turn, versions and fan-out numbers count from zero. */
export function isSequence(value: unknown): value is number {
  return count(value) !== undefined;
}

/** A usable time in milliseconds since 1970. */
export function validTime(value: unknown): value is number {
  return time(value) !== undefined;
}

const CHAT_SESSION = /^morvane:[^:]+:([^:]+):.+$/s;

/** A session that the device knows, not one that only exists on this screen. */
export function isRealSessionId(id: unknown): id is string {
  return boundedId(id) !== undefined && (CHAT_SESSION.test(id as string) || isCronTaskSessionId(id));
}

/** The session of a scheduled task; its id names no agent. */
export function isCronTaskSessionId(id: unknown): boolean {
  return typeof id === "string" && /^cron_./s.test(id);
}

/** The agent that a chat session id names. */
export function agentIdFromSessionId(id: string): string | undefined {
  return CHAT_SESSION.exec(id)?.[1];
}

export const CHAT_FEATURES = ["multiple_quotes", "steer", "steer_lifecycle"] as const;
export type ChatFeature = (typeof CHAT_FEATURES)[number];

export const CHAT_FRAME_TYPES = [
  "capabilities",
  "heartbeat",
  "chat.send.ack",
  "turn.resume.ack",
  "turn.start",
  "turn.end",
  "text.delta",
  "text.reset",
  "reasoning.delta",
  "typing.start",
  "item.started",
  "item.completed",
  "tool.start",
  "tool.end",
  "todo.update",
  "delegation.status",
  "context.compaction",
  "approval",
  "clarify",
  "attachment",
  "reply.cards",
  "steer.admitted",
  "steer.applied",
  "steer.dropped",
  "usage",
  "interrupt",
  "error",
  "message.appended",
  "turn.progress",
  "turn.snapshot",
  "goal.status",
  "conversation.title",
  "conversation.deleted",
  "agent.created",
  "agent.updated",
  "agent.deleted",
] as const;
export type ChatFrameType = (typeof CHAT_FRAME_TYPES)[number];
export const KNOWN_CHAT_EVENT_TYPES: ReadonlySet<string> = new Set(CHAT_FRAME_TYPES);

/** The envelope of everything that the device sends on a chat or account-event socket. */
export type ChatEvent = {
  type: ChatFrameType;
  turn_id?: string;
  /** Counts the streamed frames of one turn. */
  seq?: number;
  /** Server time in milliseconds. */
  ts?: number;
  /** Counts all frames of one turn; a replayed frame keeps its number. */
  fanout_seq?: number;
  history_generation?: number;
  data: Record<string, unknown>;
};

export type ClientFrameType = "chat.send" | "chat.answer" | "chat.resume" | "chat.steer" | "chat.cancel";
export type ClientFrame = { type: ClientFrameType; data: Record<string, unknown> };

export const SOCKET_ROLES = {
  "focused-main": { v: "1", resume_v2: "1", send_ack: "1" },
  "background-observer": { v: "1", resume_v2: "1", send_ack: null },
  "transient-sender": { v: "1", resume_v2: null, send_ack: "1" },
} as const;
export type SocketRole = keyof typeof SOCKET_ROLES;
