import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { TurnFeedback, TurnFeedbackPhase } from "#src/stores/chat/turn-feedback.ts";
import {
  assistantMessagesAfterLatestUser,
  findAnchorUserMessageId,
  findConfirmedThinkingSurface,
  hasCurrentPublicTurnSurface,
  messageHasPublicTurnSurface,
} from "./turn-surface.ts";

/** What is said of a turn until it speaks for itself. */
export type TurnStatusRail = {
  phase: TurnFeedbackPhase | "confirmed_thinking";
  turnId: string;
  /** Null while the conversation is still being made. */
  convId: string | null;
  agentId: string;
  /** The user's message that the rail stands below. */
  anchorUserMsgId?: string | undefined;
  /** The agent's empty message that the rail stands in for. */
  authorityAgentMsgId?: string | undefined;
  expectedUserMsgId?: string | undefined;
  /** Shown as the user's message as long as that isn't there. */
  provisionalUserContent?: string | undefined;
  reason?: string | undefined;
};

type Situation = {
  messages: readonly Message[];
  activeTurnId: string | undefined;
  convId: string | null;
  agentId: string | undefined;
  /** Text of the turn has arrived that no message holds yet. */
  hasStreamingBuffer?: boolean;
};

export function resolveChatTurnStatusRail({
  messages,
  feedback,
  activeTurnId,
  convId,
  agentId,
  hasStreamingBuffer = false,
}: Situation & { feedback: TurnFeedback | undefined }): TurnStatusRail | undefined {
  const expectedId = feedback?.anchorUserMsgId;
  const expected = messages.find(({ id, role }) => role === "user" && id === expectedId);
  const awaitsAnchor = expectedId !== undefined && !expected;
  const turnId = activeTurnId ?? feedback?.turnId;
  if (!awaitsAnchor && hasCurrentPublicTurnSurface(messages, turnId, hasStreamingBuffer)) return undefined;

  const thinking = activeTurnId && agentId ? findConfirmedThinkingSurface(messages, activeTurnId) : undefined;
  if (thinking && activeTurnId && agentId)
    return {
      phase: "confirmed_thinking",
      turnId: activeTurnId,
      convId,
      agentId,
      anchorUserMsgId: findAnchorUserMessageId(messages, thinking.index, activeTurnId),
      authorityAgentMsgId: thinking.message.id,
    };
  if (!feedback) return undefined;
  const anchor = expected ?? messages.findLast(({ role, turnId }) => role === "user" && turnId === feedback.turnId);
  return {
    phase: feedback.phase,
    turnId: feedback.turnId,
    convId: feedback.convId,
    agentId: feedback.agentId,
    reason: feedback.reason,
    anchorUserMsgId: anchor?.id,
    expectedUserMsgId: expectedId,
    provisionalUserContent: feedback.displayContent,
  };
}

type Handoff = Situation & {
  resolved: TurnStatusRail | undefined;
  /** What was shown before. */
  previous: TurnStatusRail | undefined;
  /** A turn that has just ended. */
  terminalTurnId: string | undefined;
  /** The conversation that was made for a first message. */
  coldSendTargetConvId: string | undefined;
  visibleSendPending: boolean;
};

/** Between the sending of a message and the first sign of its turn there can be nothing to go by: the rail stays. */
export function retainChatTurnStatusRailDuringHandoff({
  resolved,
  previous,
  messages,
  activeTurnId,
  terminalTurnId,
  convId,
  agentId,
  coldSendTargetConvId,
  visibleSendPending,
  hasStreamingBuffer = false,
}: Handoff): TurnStatusRail | undefined {
  if (resolved) return resolved;
  if (!previous || !agentId || previous.agentId !== agentId) return undefined;
  if (previous.convId !== null && previous.convId !== convId) return undefined;
  if (terminalTurnId && (terminalTurnId === previous.turnId || terminalTurnId === activeTurnId)) return undefined;

  const { anchorUserMsgId: anchor } = previous;
  const isTakenBack =
    !activeTurnId &&
    anchor !== undefined &&
    !messages.some(({ id, clientMsgId }) => id === anchor || clientMsgId === anchor);
  if (isTakenBack) return undefined;

  const expected = messages.find(({ id, role }) => role === "user" && id === previous.expectedUserMsgId);
  const said = expected ?? messages.findLast(({ role }) => role === "user");
  const answers =
    previous.expectedUserMsgId !== undefined && !expected
      ? []
      : assistantMessagesAfterLatestUser(messages, activeTurnId);
  const hasAnswered = answers.some(
    (message) =>
      message.agentStatus === "done" || message.agentStatus === "error" || messageHasPublicTurnSurface(message),
  );
  if (hasAnswered || hasStreamingBuffer || said?.userStatus === "failed") return undefined;
  const isOnItsWay = ["sending", "sent", "read"].includes(said?.userStatus ?? "");
  if (!visibleSendPending && !activeTurnId && !isOnItsWay) return undefined;
  if (previous.convId !== null || convId === null) return previous;
  return convId === coldSendTargetConvId ? { ...previous, convId } : undefined;
}
