import type { Message, OutboundIntent } from "./timeline/records.ts";

/** How one message travels: into a waiting turn, into a running one, or behind it in the local queue. */
export type TurnIntent = OutboundIntent | { kind: "queue" };

/** What Send does now in a conversation. */
export type ChatComposerState =
  | { mode: "send" }
  | { mode: "queue"; turnId?: string }
  | { mode: "answer"; turnId: string; questionItemId?: string; replyHint?: ApprovalReplyHint };

/** "unmatched": the agent didn't understand the last reply as a yes or a no. */
export type ApprovalReplyHint = "approval" | "unmatched";

export const PENDING_TURN_PREFIX = "pending-";

export function approvalReplyHint(awaitsApproval: boolean, unmatched: boolean): ApprovalReplyHint | undefined {
  if (!awaitsApproval) return undefined;
  return unmatched ? "unmatched" : "approval";
}

/** The agent's message whose question the turn waits for. */
export const waitingMessage = (turnId: string, messages: readonly Message[]): Message | undefined =>
  messages.findLast(
    (message) =>
      message.role === "agent" &&
      message.turnId === turnId &&
      message.agentStatus !== "done" &&
      message.agentStatus !== "error" &&
      !message.aborted &&
      (message.awaitingApproval ?? message.awaitingClarify),
  );

/** Reads only the turn and what it waits for, never the text on screen. */
export function getChatComposerState(
  turnId: string | null | undefined,
  messages: readonly Message[] = [],
): ChatComposerState {
  if (!turnId) return { mode: "send" };
  if (turnId.startsWith(PENDING_TURN_PREFIX)) return { mode: "queue" };
  const waiting = waitingMessage(turnId, messages);
  if (!waiting) return { mode: "queue", turnId };
  const { awaitingApproval: approval, awaitingQuestionItemId: questionItemId } = waiting;
  const replyHint = approvalReplyHint(approval !== undefined, approval?.lastReplyOutcome === "unmatched_approval");
  return { mode: "answer", turnId, ...(questionItemId && { questionItemId }), ...(replyHint && { replyHint }) };
}

/** Where Send takes a message now. */
export function intentOf(state: ChatComposerState): TurnIntent | undefined {
  if (state.mode === "send") return undefined;
  const { turnId, questionItemId } = state.mode === "answer" ? state : {};
  return turnId && questionItemId ? { kind: "answer", turnId, questionItemId } : { kind: "queue" };
}

/** While the agent waits for an answer, what the user types is that answer. */
export function steerEntryAllowed({ awaiting }: { awaiting: boolean }): boolean {
  return !awaiting;
}

/** A queued message is on its way into the running turn; until that is decided it can't be moved otherwise. */
export function isQueueSteerPending(message: Message): boolean {
  return message.steerPendingAt !== undefined;
}

/** A steer carries only text, so nothing that would be lost on the way may hang on the message. */
export function canSteerQueuedMessage(message: Message): boolean {
  return (
    message.userStatus === "queued" &&
    !isQueueSteerPending(message) &&
    !message.action &&
    !message.attachments?.length &&
    !message.appElementAttachment &&
    !message.quotes?.length &&
    !message.responseMode &&
    !message.goal &&
    !message.cameraVisualReference &&
    !hasSteerDroppedContext(message) &&
    message.content.trim() !== ""
  );
}

/** The place that a message comes from is known to the running turn; anything else in its context would be lost. */
function hasSteerDroppedContext({ context = [] }: Message): boolean {
  return context.some(({ kind, ref }) => kind !== "app_creation" && !(kind === "app_sidebar" && !ref["element"]));
}

export function isTurnAnswerMessage(message: Message): boolean {
  return message.role === "user" && (message.outboundIntent?.kind === "answer" || Boolean(message.replyToItemId));
}
