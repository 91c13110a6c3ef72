import { recordChatUxLatencyEvent } from "#src/services/chat-latency/index.ts";
import { type ChatEvent } from "#shared/chat-protocol.ts";
import { commitChatSendAckTurnAlias, mergeChatSendAckEvidence } from "../delivery/ack-evidence.ts";
import {
  type ChatSendAckEvidence,
  normalizeChatSendAck,
  normalizeInboundReplyAck,
  type PendingSend,
} from "../delivery/acknowledgements.ts";
import { deliveryReceiptsOf, getDeliveryReceipt } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { agentIdForConversation } from "../turns.ts";
import { refuseMessage } from "./errors.ts";
import type { Apply } from "./origin.ts";

/** The device says what became of something that was sent. */
export const applySendAck: Apply = (event, { sessionId }) => {
  const reply = normalizeInboundReplyAck(event);
  if (reply) {
    chatFlows.adoptInboundReplyBubble(reply);
    return;
  }
  const evidence = evidenceOf(event, sessionId);
  if (evidence?.sessionId !== sessionId) return;
  const { turnId, normalizedStatus: status } = evidence;
  recordChatUxLatencyEvent({ name: "normalized_ack", turnId, sessionId, status });
  const merged = mergeChatSendAckEvidence(evidence, { sessionScopeVerified: true });
  if (merged?.shouldApply && !settle(merged.evidence)) merged.undo?.();
};

const evidenceOf = (event: ChatEvent, sessionId: string): ChatSendAckEvidence | null =>
  normalizeChatSendAck(event, ({ turnId, clientMsgId }): PendingSend | undefined => {
    if (turnId) return getDeliveryReceipt(turnId);
    return deliveryReceiptsOf(sessionId).find((pending) => pending.clientMsgId === clientMsgId);
  });

/** False when the page knows nothing that this could be about. */
function settle(evidence: ChatSendAckEvidence): boolean {
  const { normalizedStatus, turnId, sessionId, clientMsgId, duplicateOf } = evidence;
  switch (normalizedStatus) {
    case "accepted":
      chatFlows.confirmPendingDelivery(turnId, { sessionId });
      chatFlows.trackAcceptedRecordQuestion(sessionId, clientMsgId);
      return true;
    case "duplicate_in_flight": {
      if (!duplicateOf) return chatFlows.confirmPendingDelivery(turnId, { sessionId });
      if (!chatFlows.adoptDuplicateSendTurn(turnId, duplicateOf, sessionId, clientMsgId)) return false;
      if (clientMsgId) commitChatSendAckTurnAlias(turnId, duplicateOf, sessionId, clientMsgId);
      chatFlows.confirmPendingDelivery(duplicateOf, { sessionId });
      // The socket only gets what is said from now on.
      const agentId = agentIdForConversation(sessionId);
      if (agentId)
        chatFlows.chatClientFor(agentId, sessionId).then(
          (client) => client.sendResume(),
          // Every new socket asks by itself.
          () => {},
        );
      return true;
    }
    case "completed": {
      if (!chatFlows.settleCompletedSendAck(turnId, sessionId)) return false;
      const agentId = agentIdForConversation(sessionId);
      const options = { preserveActiveConversation: true, forceTail: true };
      if (agentId) void chatFlows.loadChatSessionHistory(agentId, sessionId, options);
      return true;
    }
    case "rejected": {
      chatFlows.recordRecommendationRejection(evidence);
      return refuseMessage(turnId, { code: evidence.errorCode });
    }
  }
}
