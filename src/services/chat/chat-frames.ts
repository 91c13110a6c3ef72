import {
  boundedId,
  CHAT_TURN_INTENT_CONSTRAINTS,
  type ChatEvent,
  type ChatFrameType,
  isSequence,
  KNOWN_CHAT_EVENT_TYPES,
  validTime,
} from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";

const MAX_NOTED_TYPES = 32;
const LOGGED_CHARS = 100;

/**
 * Reads what arrives on a chat or account socket. What has another shape is left out, what is of an unknown type is
 * dropped and named in the log, each type once.
 */
export function chatEventReader(area: "[chat]" | "[events]"): (raw: unknown) => ChatEvent | undefined {
  const noted = new Set<string>();
  return (raw) => {
    if (!isRecord(raw) || typeof raw["type"] !== "string") return undefined;
    const type = raw["type"].slice(0, LOGGED_CHARS);
    if (!KNOWN_CHAT_EVENT_TYPES.has(raw["type"])) {
      if (!noted.has(type) && noted.size < MAX_NOTED_TYPES) {
        noted.add(type);
        console.warn(`${area} unknown event type=${type}; ignored (schema drift?)`);
      }
      return undefined;
    }
    // Without its data, such an answer would read as "nothing runs".
    if (type === "turn.resume.ack" && !isRecord(raw["data"])) return undefined;
    const turnId = boundedId(raw["turn_id"]);
    const event: ChatEvent = { type: type as ChatFrameType, data: isRecord(raw["data"]) ? raw["data"] : {} };
    if (turnId) event.turn_id = turnId;
    if (validTime(raw["ts"])) event.ts = raw["ts"];
    for (const field of ["seq", "fanout_seq", "history_generation"] as const) {
      const value = raw[field];
      if (isSequence(value)) event[field] = value;
    }
    return event;
  };
}

const bytesOf = (text: string) => new TextEncoder().encode(text).length;

/** What a message into a running turn must hold. The device would refuse it otherwise. */
export function isValidTurnIntent(turnId: unknown, text: unknown, clientMsgId: unknown): boolean {
  if (typeof turnId !== "string" || typeof text !== "string" || typeof clientMsgId !== "string") return false;
  const limits = CHAT_TURN_INTENT_CONSTRAINTS;
  return (
    turnId.trim() !== "" &&
    clientMsgId.trim() !== "" &&
    (!limits.text.nonEmpty || text.trim() !== "") &&
    bytesOf(text) <= limits.text.maxBytes &&
    bytesOf(clientMsgId) <= limits.client_msg_id.maxBytes
  );
}

export function isValidQuestionItemId(id: unknown): id is string {
  const { maxBytes, ascii } = CHAT_TURN_INTENT_CONSTRAINTS.question_item_id;
  return typeof id === "string" && id.trim() !== "" && id.length <= maxBytes && (!ascii || /^[\0-\x7f]*$/.test(id));
}
