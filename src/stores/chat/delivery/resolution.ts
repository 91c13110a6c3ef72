import { boundedId } from "#shared/chat-protocol.ts";
import { endTurn, endUnsentTurn } from "../endings/end-turn.ts";
import { chatFlows } from "../flows.ts";
import { tryQueueAgain } from "../queue/send-later.ts";
import { withQueue } from "../queue/waiting.ts";
import { useChatStore } from "../store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { renameTurn } from "../rename-turn.ts";
import { agentIdForConversation, isUserMessage, messagePatch, messagesPatch, ownerOfTurn } from "../turns.ts";
import {
  blockForTurn,
  hasBlockerRoom,
  isConcurrentTurnBlocked,
  releaseAbsentConcurrentTurnBlockers,
  releaseConcurrentTurnBlocker,
} from "./blockers.ts";
import { noteFirstChatSendAccepted } from "./first-send.ts";
import { withoutPreparedReply } from "./prepared-reply.ts";
import { acknowledgeDeliveryReceipt, clearDeliveryReceipt, getDeliveryReceipt } from "./receipts.ts";
import { failPendingDelivery, handlePendingDeliveryIdleResumeAck, onDeliveryReceiptTimeout } from "./unproven.ts";

/** What ends the time in which nobody knows whether the device has a message. */

/** The device has the message. False when no proof was open, or it was another agent's or session's. */
function confirmPendingDelivery(turnId: string, scope?: { agentId?: string; sessionId?: string }): boolean {
  const receipt = acknowledgeDeliveryReceipt(turnId, scope);
  if (!receipt) return false;
  const { convId, userMsgId } = receipt;
  turnFeedback.setTurnFeedback(turnId, convId, "accepted_waiting");
  chatFlows.markTurnActivity(turnId);
  useChatStore.setState((state) =>
    messagePatch(state, convId, isUserMessage(userMsgId), (message) =>
      message.userStatus === "sending" ? { ...message, userStatus: "sent" } : message,
    ),
  );
  noteFirstChatSendAccepted(convId, userMsgId);
  return true;
}

/** The message of a turn, as far as it belongs to the session. */
function sentIn(sessionId: string, turnId: string): { userMsgId: string; agentMsgId?: string } | undefined {
  if (!boundedId(sessionId) || !boundedId(turnId)) return undefined;
  const receipt = getDeliveryReceipt(turnId);
  const owner = ownerOfTurn(turnId);
  const isForeign = (receipt?.sessionId ?? sessionId) !== sessionId || (owner?.convId ?? sessionId) !== sessionId;
  const userMsgId = receipt?.userMsgId ?? owner?.msgId;
  if (isForeign || userMsgId === undefined) return undefined;
  return { userMsgId, ...(receipt?.agentMsgId && { agentMsgId: receipt.agentMsgId }) };
}

/** The device refused the message, because another turn runs. */
function settleTurnLoser(
  loserTurnId: string,
  sessionId: string,
  activeTurnId: string | undefined,
  outcome: "queued" | "failed",
): boolean {
  const sent = sentIn(sessionId, loserTurnId);
  if (!sent || (activeTurnId !== undefined && (!boundedId(activeTurnId) || !hasBlockerRoom(sessionId)))) return false;
  const { userMsgId } = sent;
  clearDeliveryReceipt(loserTurnId);
  if (activeTurnId !== undefined) blockForTurn(sessionId, activeTurnId);
  useChatStore.setState((state) => {
    const withoutReply = {
      ...state,
      ...withoutPreparedReply(state, { convId: sessionId, turnId: loserTurnId, ...sent }),
    };
    return {
      ...withoutReply,
      ...messagePatch(withoutReply, sessionId, isUserMessage(userMsgId), (message) =>
        withChanges(message, { userStatus: outcome, turnId: undefined }),
      ),
      ...withQueue(state, sessionId, (ids) => {
        if (outcome === "failed") return ids.filter((id) => id !== userMsgId);
        return ids.includes(userMsgId) ? ids : [userMsgId, ...ids];
      }),
    };
  });
  if (outcome === "failed") chatFlows.resolveAgentTurnByUserMsg(userMsgId, { ok: false, error: "send-failed" });
  if (outcome === "failed") endTurn(sessionId, loserTurnId, "error");
  else endUnsentTurn(sessionId, loserTurnId, userMsgId);
  const agentId = agentIdForConversation(sessionId);
  if (activeTurnId !== undefined && agentId !== null) chatFlows.followWinner(agentId, sessionId, activeTurnId);
  // Nobody tells when a turn without a name has ended.
  if (activeTurnId === undefined && outcome === "queued") tryQueueAgain(sessionId);
  return true;
}

/** The device had the message already: its first copy started the turn that still runs. */
function adoptDuplicateSendTurn(
  retryTurnId: string,
  originalTurnId: string,
  sessionId: string,
  clientMsgId?: string,
): boolean {
  const sent = sentIn(sessionId, retryTurnId);
  if (!sent || retryTurnId === originalTurnId || !boundedId(originalTurnId)) return false;
  const { userMsgId } = sent;
  const message = useChatStore.getState().messagesByConv[sessionId]?.findLast(isUserMessage(userMsgId));
  const knownId = getDeliveryReceipt(retryTurnId)?.clientMsgId ?? message?.clientMsgId ?? userMsgId;
  const owner = ownerOfTurn(originalTurnId);
  const isOthers = owner !== undefined && (owner.convId !== sessionId || owner.msgId !== userMsgId);
  const agentId = ownerOfTurn(retryTurnId)?.agentId ?? agentIdForConversation(sessionId);
  if (isOthers || (clientMsgId ?? knownId) !== knownId || agentId === null) return false;
  if (getDeliveryReceipt(retryTurnId) && getDeliveryReceipt(originalTurnId)) return false;
  renameTurn({ convId: sessionId, agentId, msgId: userMsgId }, retryTurnId, originalTurnId);
  return true;
}

/** The device had the message already, and its turn has ended. */
function settleCompletedSendAck(turnId: string, sessionId: string): boolean {
  const sent = sentIn(sessionId, turnId);
  if (!sent) return false;
  const { userMsgId, agentMsgId } = sent;
  clearDeliveryReceipt(turnId);
  useChatStore.setState((state) => {
    const read = {
      ...state,
      ...messagePatch(state, sessionId, isUserMessage(userMsgId), (message) => ({
        ...message,
        userStatus: "read",
        turnId,
      })),
    };
    return {
      ...read,
      ...messagesPatch(read, sessionId, (messages) => {
        const host = messages.findLast(
          ({ id, role, turnId: own }) => role === "agent" && (id === agentMsgId || own === turnId),
        );
        return host
          ? reduce(messages, { source: "local", host: { id: host.id }, turn: { agentStatus: "done", turnId } })
          : messages;
      }),
    };
  });
  noteFirstChatSendAccepted(sessionId, userMsgId);
  endTurn(sessionId, turnId, "completed");
  return true;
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
