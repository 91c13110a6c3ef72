import { BoundedMap } from "#shared/bounded-map.ts";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { isRecord } from "#shared/readers.ts";
import { t } from "#src/i18n/chat.ts";
import { trackRecordEvent } from "#src/services/tracking/index.ts";
import { recordQuestionEvents } from "#src/services/tracking/record-questions.ts";
import type { ChatSendAckEvidence, InboundReplyAck } from "../delivery/acknowledgements.ts";
import { clearDeliveryReceipt, deliveryReceiptKey } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { letGoOn } from "../going-on.ts";
import { useChatStore } from "../store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";
import { tellUser } from "#src/utils/notices.ts";
import { historyMessageIncludesSourceId, withSources } from "#src/utils/chat/timeline/history-sources.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isUserMessage, messagePatch, messagesPatch } from "../turns.ts";

/** What acknowledgements do to the user's messages. */

/** The replies that their turn has taken, which changes once what it waits for. A refused one can be given again. */
const takenReplies = new BoundedMap<string, true>();
export const forgetTakenReplies = (): void => takenReplies.clear();

/** The device has taken or refused an answer or a steer. */
function adoptInboundReplyBubble(reply: InboundReplyAck): void {
  const { clientMsgId, accepted, outcome } = reply;
  const isReply = isUserMessage(clientMsgId);
  const found = Object.entries(useChatStore.getState().messagesByConv).flatMap(([convId, messages]) => {
    const message = messages.findLast(isReply);
    return message ? [{ convId, message }] : [];
  })[0];
  const sentInto = found?.message.outboundIntent?.turnId ?? reply.hostTurnId ?? reply.turnId;
  clearDeliveryReceipt(deliveryReceiptKey({ turnId: sentInto, command: "reply", clientMsgId }));
  if (!found) return;
  const { convId, message } = found;
  if (!reply.duplicate && !takenReplies.has(clientMsgId)) {
    if (accepted) takenReplies.set(clientMsgId, true);
    settleWait(convId, message, reply);
  }

  // A steer that isn't taken is the user's to send as a message of its own.
  if (!accepted && message.outboundIntent?.kind === "steer") return void chatFlows.failRejectedReply(clientMsgId);
  const isSteer = accepted && outcome === "steer";
  useChatStore.setState((state) =>
    messagesPatch(state, convId, (messages) => (isSteer ? steered(messages, isReply) : adopted(messages, reply))),
  );
  // A turn that was over before it took the steer up leaves the message to the queue.
  if (isSteer) letGoOn(convId);
}

function settleWait(convId: string, message: Message, reply: InboundReplyAck): void {
  const { outcome, accepted, clientMsgId, turnId, hostTurnId = turnId } = reply;
  const intent = message.outboundIntent;
  const questionItemId = reply.replyToItemId ?? (intent?.kind === "answer" ? intent.questionItemId : undefined);
  if (outcome === "answered_clarify" || outcome === "answered_approval") {
    chatFlows.noteReplyAnsweredWithinTurn(convId, hostTurnId, questionItemId);
  } else if (outcome !== "steer") {
    const isUnmatched = accepted && outcome === "unmatched_approval";
    chatFlows.noteApprovalReply(convId, hostTurnId, isUnmatched ? "unmatched" : "none", clientMsgId);
    if (!isUnmatched) return;
    // Another window was quicker. What was said there is in the history.
    tellUser("info", t("chat:answerTooLate"), { id: "chat:answerTooLate" });
    void chatFlows.loadIncrementalHistory(convId);
  }
}

/** It keeps its place in the queue until the turn has taken it up. */
function steered(messages: Message[], isReply: (message: Message) => boolean): Message[] {
  const at = messages.findLastIndex(isReply);
  const message = messages[at];
  if (!message || message.userStatus === "steered") return messages;
  const steerTurnId = message.steerTurnId ?? message.outboundIntent?.turnId;
  const next = withChanges(message, {
    userStatus: "sent",
    steerTurnId,
    steerPendingAt: undefined,
    steerAckedAt: message.steerAckedAt ?? Date.now(),
  });
  return messages.with(at, next);
}

/** The message becomes one with the row that the device stored of it, which may be there already. */
function adopted(messages: Message[], reply: InboundReplyAck): Message[] {
  const { messageId, hostTurnId, replyToItemId, clientMsgId, accepted } = reply;
  const at = messages.findLastIndex(isUserMessage(clientMsgId));
  const message = messages[at];
  if (!message) return messages;
  const rowId = messageId === undefined ? undefined : `hist-${messageId}`;
  const isStored = (one: Message) => rowId !== undefined && historyMessageIncludesSourceId(one, rowId);
  if (messages.some((one) => one !== message && isStored(one))) return messages.toSpliced(at, 1);
  const next = withChanges(message, {
    userStatus: accepted ? "sent" : "failed",
    clientMsgId,
    ...(hostTurnId && { turnId: hostTurnId }),
    ...(replyToItemId && { replyToItemId }),
  });
  return messages.with(at, rowId === undefined ? next : withSources(next, [rowId]));
}

/** The device has taken a message: what it asks about recordings is counted, each recording once. */
function trackAcceptedRecordQuestion(sessionId: string, clientMsgId: string | undefined): void {
  if (!clientMsgId) return;
  const isIt = isUserMessage(clientMsgId);
  const message = useChatStore.getState().messagesByConv[sessionId]?.findLast(isIt);
  const events = message ? recordQuestionEvents(message, sessionId, clientMsgId) : [];
  if (events.length === 0) return;
  const told = new Set<string | undefined>(events.map(({ record_id }) => record_id));
  const isTold = (meetingId: unknown) => told.has(normalizeMeetingId(meetingId));
  useChatStore.setState((state) =>
    messagePatch(state, sessionId, isIt, ({ quotes, attachments, ...others }) => ({
      ...others,
      ...(quotes && {
        quotes: quotes.map((quote) =>
          isTold(quote.meetingId) ? { ...quote, recordQuestionReportedRequestId: clientMsgId } : quote,
        ),
      }),
      ...(attachments && {
        attachments: attachments.map((attachment) => {
          const { recordQuestion } = attachment;
          return isRecord(recordQuestion) && isTold(recordQuestion["meetingId"])
            ? { ...attachment, recordQuestion: { ...recordQuestion, reportedRequestId: clientMsgId } }
            : attachment;
        }),
      }),
    })),
  );
  for (const event of events) trackRecordEvent("tolv_record_chatmessagesend", event);
}

const RECOMMENDATION_REJECTION_CODES: readonly unknown[] = [
  "recommendation_expired",
  "recommendation_not_found",
  "recommendation_settled",
];

/** The device didn't take the answer to a recommendation; its card says why. */
function recordRecommendationRejection(evidence: ChatSendAckEvidence): void {
  const { normalizedStatus, errorCode, clientMsgId, sessionId, turnId } = evidence;
  if (normalizedStatus !== "rejected" || !clientMsgId || !errorCode) return;
  if (!RECOMMENDATION_REJECTION_CODES.includes(errorCode)) return;
  const isAnswer = (message: Message) =>
    isUserMessage(clientMsgId)(message) &&
    message.turnId === turnId &&
    message.context?.some(({ kind }) => kind === "creation_recommendation") === true;
  useChatStore.setState((state) =>
    messagePatch(state, sessionId, isAnswer, (message) => ({
      ...message,
      userStatus: "failed",
      recommendationRejection: errorCode,
    })),
  );
}

export const replyFlows = {
  adoptInboundReplyBubble,
  trackAcceptedRecordQuestion,
  recordRecommendationRejection,
};
