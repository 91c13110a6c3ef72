import { BoundedMap } from "#shared/bounded-map.ts";
import { isTurnCancelling } from "../endings/cancelling.ts";
import { endTurn, endUnsentTurn } from "../endings/end-turn.ts";
import { chatFlows } from "../flows.ts";
import { tryQueueNow } from "../queue/send-later.ts";
import { failedQueuePatch, steerInTurn } from "../queue/waiting.ts";
import { useChatStore } from "../store.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { getTurnIdForConv, isPendingTurn, isUserMessage, messagePatch, ownerOfTurn } from "../turns.ts";
import { releaseIdleSession } from "./blockers.ts";
import { withoutPreparedReply } from "./prepared-reply.ts";
import {
  clearDeliveryReceipt,
  deliveryReceiptKey,
  deliveryReceiptsOf,
  type DeliveryReceipt,
  getDeliveryReceipt,
  retryDeliveryReceipt,
  setDeliveryReceiptResumeGeneration,
} from "./receipts.ts";

/** Messages that were lost on their way and have left once more. */
const repeated = new BoundedMap<string, true>(64);

/** The first silence is answered with a question to the device, the second one ends the wait. `key` names the receipt. */
export function onDeliveryReceiptTimeout(key: string): void {
  const receipt = getDeliveryReceipt(key);
  if (!receipt) return;
  if (receipt.attempts > 0 || repeated.has(receipt.userMsgId)) {
    failPendingDelivery(key);
    return;
  }
  const { turnId, convId, agentId, sessionId } = receipt;
  if (!receipt.command) turnFeedback.setTurnFeedback(turnId, convId, "recovering", "delivery_receipt_timeout");
  retryDeliveryReceipt(key, onDeliveryReceiptTimeout);
  chatFlows
    .recoverDelivery(agentId, sessionId, (generation) => setDeliveryReceiptResumeGeneration(key, generation))
    .catch((error: unknown) => {
      if (!getDeliveryReceipt(key)) return;
      console.warn("[chat] delivery receipt recovery failed:", error);
      failPendingDelivery(key);
    });
}

/**
 * The device says that nothing runs in the session. Only after the question for this very message does that mean
 * something: it either never came, or its turn is over already. The stored history knows.
 */
export function handlePendingDeliveryIdleResumeAck(
  sessionId: string,
  resumeGeneration: number | undefined,
): "none" | "ignored" {
  releaseIdleSession(sessionId);
  const receipts = deliveryReceiptsOf(sessionId);
  if (receipts.length === 0) return "none";
  const asked = receipts.find((receipt) => receipt.attempts > 0 && receipt.resumeGeneration === resumeGeneration);
  // The end of a turn that seems to run still brings the history of what was said into it.
  const isComing = asked?.command !== undefined && getTurnIdForConv(sessionId) === asked.turnId;
  if (asked && resumeGeneration !== undefined && !isComing) void lookIntoHistory(asked);
  return "ignored";
}

async function lookIntoHistory(receipt: DeliveryReceipt): Promise<void> {
  const { convId, userMsgId } = receipt;
  const key = deliveryReceiptKey(receipt);
  await chatFlows.loadIncrementalHistory(convId);
  if (!getDeliveryReceipt(key)) return;
  const message = useChatStore.getState().messagesByConv[convId]?.findLast(isUserMessage(userMsgId));
  const isStored = message !== undefined && placeInHistory(message) !== undefined;
  if (isStored && !receipt.command && chatFlows.settleCompletedSendAck(key, receipt.sessionId)) return;
  if (isStored || !repeatLost(receipt)) failPendingDelivery(key);
}

/** The device never got the message, so it leaves once more. Its id stays, in case that is only about to arrive. */
function repeatLost({ turnId, convId, sessionId, userMsgId, command }: DeliveryReceipt): boolean {
  const isWanted = !command && getTurnIdForConv(convId) === turnId && !isTurnCancelling(turnId);
  if (!isWanted || repeated.has(userMsgId)) return false;
  repeated.set(userMsgId, true);
  if (!chatFlows.settleTurnLoser(turnId, sessionId, undefined, "queued")) return false;
  tryQueueNow(convId);
  return true;
}

/** The message doesn't count as delivered any more. With it fails what waited behind it. */
export function failPendingDelivery(key: string): boolean {
  const receipt = clearDeliveryReceipt(key);
  if (!receipt) return false;
  if (receipt.command) return settleUnprovenReply(receipt);
  const { turnId, convId, userMsgId } = receipt;
  if (getTurnIdForConv(convId) !== turnId) return settleUnprovenBeside(receipt);

  useChatStore.setState((state) => {
    const failed = { ...state, ...failedQueuePatch(state, convId, userMsgId) };
    return { ...failed, ...withoutPreparedReply(failed, receipt) };
  });
  endTurn(convId, turnId, "error");
  return true;
}

/** The conversation has gone on without the message. */
function settleUnprovenBeside(receipt: DeliveryReceipt): boolean {
  const { turnId, convId, userMsgId } = receipt;
  const isOwner = ownerOfTurn(turnId)?.msgId === userMsgId;
  const running = getTurnIdForConv(convId);
  if (isOwner && (running === null || isPendingTurn(running)) && chatFlows.requeueRejectedReply(userMsgId)) {
    endUnsentTurn(convId, turnId, userMsgId);
    return true;
  }
  // Without its owner only a message that is still on its way can't have got through.
  const unproven: unknown[] = isOwner ? ["sending", "sent"] : ["sending"];
  useChatStore.setState((state) => {
    const failed = messagePatch(state, convId, isUserMessage(userMsgId), (message) =>
      unproven.includes(message.userStatus) ? { ...message, userStatus: "failed" } : message,
    );
    // Who has stopped it sees an empty reply that says so.
    return { ...failed, ...withoutPreparedReply({ ...state, ...failed }, receipt) };
  });
  const message = useChatStore.getState().messagesByConv[convId]?.findLast(isUserMessage(userMsgId));
  endTurn(convId, turnId, message?.userStatus === "failed" ? "error" : "completed");
  void chatFlows.resolveAgentTurnFromHistory(convId, turnId, userMsgId);
  return isOwner;
}

/**
 * An answer can be given again, unless the history has it; the device knows it by its id. A steer goes back to its place
 * in the queue, unless the turn shows that it has it.
 */
function settleUnprovenReply({ convId, userMsgId, turnId, clientMsgId = userMsgId }: DeliveryReceipt): boolean {
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const message = messages.findLast(isUserMessage(userMsgId));
  if (message?.outboundIntent?.kind !== "steer") {
    if (!message || placeInHistory(message) === undefined) return chatFlows.failRejectedReply(clientMsgId);
    chatFlows.noteApprovalReply(convId, turnId, "none", clientMsgId);
    return false;
  }
  if (steerInTurn(messages, turnId, clientMsgId)) {
    chatFlows.adoptInboundReplyBubble({ clientMsgId, turnId, outcome: "steer", accepted: true, duplicate: false });
    return false;
  }
  return chatFlows.requeueRejectedReply(clientMsgId);
}
