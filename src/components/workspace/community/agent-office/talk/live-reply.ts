import type { ChatEvent } from "#shared/chat-protocol.ts";
import { endOf } from "#shared/cut.ts";

/** The answer to one message that was sent from the office, as it comes in. */
export interface OfficeAgentLiveReply {
  conversationId?: string;
  userMessageId: string;
  /** The turn that answers it, once it is known. */
  turnId?: string;
  text: string;
  status: "waiting" | "streaming" | "done" | "error" | "interrupted";
}
export const MAX_LIVE_REPLY_LENGTH = 200_000;
/** What is shown is the end of it: that is where it grows. */
const bounded = (text: string) => endOf(text, MAX_LIVE_REPLY_LENGTH);

const textIn = (event: ChatEvent, field: string): string | undefined => {
  const value = event.data[field];
  return typeof value === "string" && value ? value : undefined;
};
const conversationOf = (event: ChatEvent) => textIn(event, "session_id");
const messageOf = (event: ChatEvent) => textIn(event, "client_msg_id");

/** A session can hold other turns that wait: once the turn is known, only its own events count. */
function matchesKnownTarget(
  { conversationId, userMessageId, turnId }: OfficeAgentLiveReply,
  event: ChatEvent,
): boolean {
  return (
    turnId !== undefined &&
    event.turn_id === turnId &&
    (conversationOf(event) ?? conversationId) === conversationId &&
    (messageOf(event) ?? userMessageId) === userMessageId
  );
}
function canBindUnknownTurn(
  { conversationId, userMessageId, turnId }: OfficeAgentLiveReply,
  event: ChatEvent,
  needsMessage: boolean,
): boolean {
  return (
    turnId === undefined &&
    Boolean(event.turn_id) &&
    conversationId !== undefined &&
    conversationOf(event) === conversationId &&
    (messageOf(event) ?? (needsMessage ? undefined : userMessageId)) === userMessageId
  );
}

const endings: Readonly<Record<string, OfficeAgentLiveReply["status"]>> = { interrupt: "interrupted", error: "error" };

/** The same record when the event says nothing new of this reply. */
export function reduceOfficeAgentLiveReply(state: OfficeAgentLiveReply, event: ChatEvent): OfficeAgentLiveReply {
  if (state.status !== "waiting" && state.status !== "streaming") return state;
  const { type, turn_id: turnId, data } = event;
  const isOurs = matchesKnownTarget(state, event);
  if (type === "turn.start") {
    if (isOurs) return state.status === "streaming" ? state : { ...state, status: "streaming" };
    return canBindUnknownTurn(state, event, false) ? { ...state, turnId: turnId!, status: "streaming" } : state;
  }
  if (type === "text.delta") {
    const more = textIn(event, "text");
    if (!isOurs || (more === undefined && state.status === "streaming")) return state;
    return { ...state, text: bounded(state.text + (more ?? "")), status: "streaming" };
  }
  if (type === "text.reset") return isOurs && state.text ? { ...state, text: "" } : state;
  if (type !== "turn.end" && type !== "error" && type !== "interrupt") return state;
  if (!turnId || !(isOurs || canBindUnknownTurn(state, event, true))) return state;
  if (type !== "turn.end") return { ...state, turnId, status: type === "error" ? "error" : "interrupted" };
  const final = data["final_text"];
  const reason = typeof data["reason"] === "string" ? data["reason"] : "";
  return {
    ...state,
    turnId,
    text: typeof final === "string" ? bounded(final) : state.text,
    status: endings[reason] ?? "done",
  };
}
