import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { TurnStatusRail } from "./rail.ts";
import { isEmptyThinking, SESSION_PROCESSING_PLACEHOLDER_ID } from "./turn-surface.ts";

/** The rail takes a place among the messages, so it is shaped like one. */
export type StatusRailEntry = Message & { kind: "status-rail"; model: TurnStatusRail };
export const isStatusRailEntry = (message: Message): message is StatusRailEntry =>
  "kind" in message && message.kind === "status-rail";

const railEntry = (model: TurnStatusRail): StatusRailEntry => ({
  kind: "status-rail",
  id: `chat-turn-status-rail:${model.agentId}`,
  role: "agent",
  content: "",
  createdAt: "",
  model,
});

const provisionalMessage = ({ agentId, turnId }: TurnStatusRail, content: string): Message => ({
  id: `chat-turn-status-user:${agentId}`,
  role: "user",
  content,
  createdAt: "",
  userStatus: "sent",
  turnId,
});

/** The messages with the rail below the one that it is about, and without those that it stands in for. */
export function buildChatTurnStatusTimeline(
  messages: readonly Message[],
  model: TurnStatusRail | undefined,
): Message[] {
  if (!model) return [...messages];
  const { anchorUserMsgId, authorityAgentMsgId, provisionalUserContent, turnId } = model;
  const anchorAt = messages.findIndex(({ id, role }) => role === "user" && id === anchorUserMsgId);
  // A turn that the device has begun by itself has no question; it shows where its answer will.
  const askedIn = messages[anchorAt]?.turnId;
  const isUnasked = model.phase === "confirmed_thinking" && askedIn !== undefined && askedIn !== turnId;
  const standsIn = (message: Message, at: number) =>
    message.id === authorityAgentMsgId ||
    (isEmptyThinking(message) &&
      (message.turnId === turnId ||
        message.id === SESSION_PROCESSING_PLACEHOLDER_ID ||
        (message.turnId === undefined && anchorAt >= 0 && at > anchorAt)));

  const rows = messages.flatMap((message, at) => {
    if (standsIn(message, at)) return [];
    if (at !== anchorAt) return [message];
    return isUnasked ? [sentOnce(message)] : [sentOnce(message), railEntry(model)];
  });
  if (anchorAt >= 0 && !isUnasked) return rows;
  if (anchorUserMsgId === undefined && provisionalUserContent)
    rows.push(provisionalMessage(model, provisionalUserContent));
  rows.push(railEntry(model));
  return rows;
}

const shownAsSent = new WeakMap<Message, Message>();
/** The rail already says that the message is on its way. The same message gives the same row each time. */
function sentOnce(message: Message): Message {
  if (message.userStatus !== "sending") return message;
  const known = shownAsSent.get(message);
  if (known) return known;
  const sent: Message = { ...message, userStatus: "sent" };
  shownAsSent.set(message, sent);
  return sent;
}
