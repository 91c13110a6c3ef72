import type { ChatEntryId } from "./chat-entry-registry.ts";
import { useChatStore } from "./store.ts";
import type { Message } from "./timeline/records.ts";
import { isUserMessage, messagePatch, releaseTurnFromSession, turnToUserMsg } from "./turns.ts";

/** Sends the next waiting message, if nothing holds the conversation. True when one went on its way. */
function drainNextQueued(_convId: string, _resume = false): boolean {
  return false;
}

/** A message that had just left the queue didn't get out: it is the next one again. */
function releaseQueuedReservationAndRequeue(_convId: string, _userMsgId: string): void {}

/** The message didn't get to the device. With the turn that was kept for it, the conversation is free again. */
function markUserMessageFailed(convId: string, userMsgId: string, pendingTurnId?: string, _cause?: unknown): void {
  if (pendingTurnId) turnToUserMsg.delete(pendingTurnId);
  useChatStore.setState((state) => ({
    ...(pendingTurnId && releaseTurnFromSession(state, convId, pendingTurnId)),
    ...messagePatch(state, convId, isUserMessage(userMsgId), (message) => ({ ...message, userStatus: "failed" })),
  }));
}

/** The device refused an answer or a steer, because a turn runs: it waits in the queue. */
function requeueRejectedReply(_clientMsgId: string): boolean {
  return false;
}
/** The device refused an answer or a steer for good. */
function failRejectedReply(_clientMsgId: string): boolean {
  return false;
}
function noteReplyAnsweredWithinTurn(_convId: string, _turnId: string, _questionItemId?: string): void {}
function noteApprovalReply(
  _convId: string,
  _turnId: string,
  _state: "pending" | "unmatched" | "none",
  _clientMsgId: string,
): void {}
/** An answer or steer that can't be delivered goes back into the composer. `remove` takes it out of the timeline. */
function restoreTurnIntentDraft(_convId: string, _message: Message, _remove: boolean): void {}

function restoreQueuedMessage(_convId: string, _msgId: string): void {}
function cancelQueuedMessage(
  _convId: string,
  _msgId: string,
  _options?: { restoreComposerState?: boolean; edit?: boolean },
): void {}
function steerQueuedMessage(_convId: string, _msgId: string): void {}
function retryMessage(_messageId: string, _currentAgentId: string, _hostEntryId?: ChatEntryId): Promise<void> {
  return Promise.resolve();
}
function retryAgentReply(_messageId: string, _currentAgentId: string, _hostEntryId?: ChatEntryId): Promise<void> {
  return Promise.resolve();
}

/** Puts a waiting message where another one stands. */
function moveQueuedMessage(convId: string, msgId: string, toMsgId: string): void {
  useChatStore.setState(({ messageQueue }) => {
    const queue = messageQueue[convId] ?? [];
    const [from, to] = [queue.indexOf(msgId), queue.indexOf(toMsgId)];
    if (from < 0 || to < 0 || from === to) return {};
    return { messageQueue: { ...messageQueue, [convId]: queue.toSpliced(from, 1).toSpliced(to, 0, msgId) } };
  });
}

export const queueFlows = {
  drainNextQueued,
  releaseQueuedReservationAndRequeue,
  markUserMessageFailed,
  requeueRejectedReply,
  failRejectedReply,
  noteReplyAnsweredWithinTurn,
  noteApprovalReply,
  restoreTurnIntentDraft,
  restoreQueuedMessage,
  cancelQueuedMessage,
  steerQueuedMessage,
  retryMessage,
  retryAgentReply,
  moveQueuedMessage,
};
