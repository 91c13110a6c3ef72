import type { Message } from "#src/utils/chat/timeline/records.ts";
import { hasAnyPart } from "#src/utils/chat/timeline/reply-parts.ts";

/** Stands for a turn of which no message has come yet. */
export const SESSION_PROCESSING_PLACEHOLDER_ID = "__session-processing-placeholder__";

const PLACEHOLDER: Message = {
  id: SESSION_PROCESSING_PLACEHOLDER_ID,
  role: "agent",
  content: "",
  createdAt: "",
  agentStatus: "thinking",
};

/** Whether the turn shows anything of its own, so that nothing has to stand in for it. */
export const messageHasPublicTurnSurface = (message: Message): boolean =>
  message.agentStatus === "streaming" || message.goalRound !== undefined || hasAnyPart(message);

const isAtWork = ({ role, agentStatus }: Message): boolean =>
  role === "agent" && (agentStatus === "thinking" || agentStatus === "streaming");

export const isEmptyThinking = (message: Message): boolean =>
  message.role === "agent" && message.agentStatus === "thinking" && !messageHasPublicTurnSurface(message);

export function withSessionProcessingPlaceholder(
  messages: readonly Message[],
  processing: boolean,
): readonly Message[] {
  const last = messages.at(-1);
  return !processing || (last && isAtWork(last)) ? messages : [...messages, PLACEHOLDER];
}

/** What the agent has said in the turn, or without one since the user spoke last. */
export function assistantMessagesAfterLatestUser(messages: readonly Message[], turnId: string | undefined): Message[] {
  const from = turnId ? 0 : messages.findLastIndex(({ role }) => role === "user") + 1;
  return messages.slice(from).filter((message) => message.role === "agent" && (!turnId || message.turnId === turnId));
}

export const hasCurrentPublicTurnSurface = (
  messages: readonly Message[],
  turnId: string | undefined,
  hasStreamingBuffer: boolean,
): boolean =>
  hasStreamingBuffer || assistantMessagesAfterLatestUser(messages, turnId).some(messageHasPublicTurnSurface);

export function findConfirmedThinkingSurface(
  messages: readonly Message[],
  activeTurnId: string,
): { message: Message; index: number } | undefined {
  const index = messages.findLastIndex(
    (message) =>
      isEmptyThinking(message) && (message.turnId === activeTurnId || message.id === SESSION_PROCESSING_PLACEHOLDER_ID),
  );
  const message = messages[index];
  return message && { message, index };
}

/** The user's message that the turn answers; the nearest one when none names the turn. */
export function findAnchorUserMessageId(
  messages: readonly Message[],
  beforeIndex: number,
  turnId: string,
): string | undefined {
  const said = messages.slice(0, beforeIndex).filter(({ role }) => role === "user");
  return (said.findLast((message) => message.turnId === turnId) ?? said.at(-1))?.id;
}
