import type { ChatSendAckEvidence, InboundReplyAck } from "../delivery/acknowledgements.ts";

/** What acknowledgements do to the user's messages. */

function adoptInboundReplyBubble(_reply: InboundReplyAck): void {}
/** Runs when the device has taken a message. */
function trackAcceptedRecordQuestion(_sessionId: string, _clientMsgId: string | undefined): void {}
function recordRecommendationRejection(_evidence: ChatSendAckEvidence): void {}

export const replyFlows = {
  adoptInboundReplyBubble,
  trackAcceptedRecordQuestion,
  recordRecommendationRejection,
};
