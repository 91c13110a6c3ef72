import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { ChatSendAckEvidence, InboundReplyAck } from "../delivery/acknowledgements.ts";

/** What acknowledgements do to the user's messages, and what frames do to the list of conversations. */

function adoptInboundReplyBubble(_reply: InboundReplyAck): void {}
/** Runs when the device has taken a message. */
function trackAcceptedRecordQuestion(_sessionId: string, _clientMsgId: string | undefined): void {}
function recordRecommendationRejection(_evidence: ChatSendAckEvidence): void {}

/** A turn of the conversation has ended. */
function markConversationActivity(
  _agentId: string | null,
  _convId: string,
  _preview: string,
  _options?: { markUnread?: boolean },
): void {}
function applyConversationTitle(_event: ChatEvent, _scopedAgentId?: string): void {}

export const replyFlows = {
  adoptInboundReplyBubble,
  trackAcceptedRecordQuestion,
  recordRecommendationRejection,
  markConversationActivity,
  applyConversationTitle,
};
