import { useChatStore } from "../store.ts";
import { isUserMessage, messagePatch } from "../turns.ts";
import { acknowledgeDeliveryReceipt } from "./receipts.ts";

/** What ends the time in which nobody knows whether the device has a message. */

/** The receipt's time is over without a proof. `key` names the receipt. */
function onDeliveryReceiptTimeout(_key: string): void {}

/** The device says that nothing runs in the session. "none": no message of it waits for a proof. */
function handlePendingDeliveryIdleResumeAck(
  _sessionId: string,
  _resumeGeneration: number | undefined,
): "none" | "ignored" | "failed" {
  return "none";
}

/** The message doesn't count as delivered any more. */
function failPendingDelivery(_turnId: string): boolean {
  return false;
}

/** The device has the message. False when no proof was open, or it was another agent's or session's. */
function confirmPendingDelivery(turnId: string, scope?: { agentId?: string; sessionId?: string }): boolean {
  const receipt = acknowledgeDeliveryReceipt(turnId, scope);
  if (!receipt) return false;
  useChatStore.setState((state) =>
    messagePatch(state, receipt.convId, isUserMessage(receipt.userMsgId), (message) =>
      message.userStatus === "sending" ? { ...message, userStatus: "sent" } : message,
    ),
  );
  return true;
}

/** The device refused the message, because another turn runs. */
function settleTurnLoser(
  _loserTurnId: string,
  _sessionId: string,
  _activeTurnId: string | undefined,
  _outcome: "queued" | "failed",
): boolean {
  return false;
}

/** Whether a turn that another client started holds the conversation. */
function isConcurrentTurnBlocked(_sessionId: string): boolean {
  return false;
}

/** The turn that held the session has ended. */
function releaseConcurrentTurnBlocker(_sessionId: string, _activeTurnId: string, _finalText?: string): boolean {
  return false;
}

/** The device lists the turns that run. */
function releaseAbsentConcurrentTurnBlockers(
  _activeTurnIds: ReadonlySet<string>,
): { sessionId: string; turnId: string }[] {
  return [];
}

/** The device had the message already: its first copy started the turn that still runs. */
function adoptDuplicateSendTurn(
  _retryTurnId: string,
  _originalTurnId: string,
  _sessionId: string,
  _clientMsgId?: string,
): boolean {
  return false;
}

/** The device had the message already, and its turn has ended. */
function settleCompletedSendAck(_turnId: string, _sessionId: string): boolean {
  return false;
}

export const deliveryFlows = {
  onDeliveryReceiptTimeout,
  handlePendingDeliveryIdleResumeAck,
  failPendingDelivery,
  confirmPendingDelivery,
  settleTurnLoser,
  isConcurrentTurnBlocked,
  releaseConcurrentTurnBlocker,
  releaseAbsentConcurrentTurnBlockers,
  adoptDuplicateSendTurn,
  settleCompletedSendAck,
};
