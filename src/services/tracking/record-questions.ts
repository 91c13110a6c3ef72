import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { isRecord } from "#shared/readers.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

export type RecordQuestionEvent = {
  record_id: string;
  conversation_id: string;
  request_id: string;
  ask_flow_id?: string;
};

type Reference = { meetingId?: unknown; askFlowId?: unknown; reportedRequestId?: unknown; isSent: boolean };

/** The recordings that a message asks about, each once, without those that were told of for this message before. */
export function recordQuestionEvents(
  message: Message,
  conversationId: string,
  clientMsgId: string,
): RecordQuestionEvent[] {
  const { role, content, outboundIntent, quotes = [], attachments = [] } = message;
  if (role !== "user" || !content.trim() || outboundIntent || !conversationId || !clientMsgId) return [];
  const references: Reference[] = [
    ...quotes.map(({ meetingId, askFlowId, recordQuestionReportedRequestId: reportedRequestId, text }) => {
      return { meetingId, askFlowId, reportedRequestId, isSent: text.trim() !== "" };
    }),
    ...attachments.flatMap(({ recordQuestion, path }) =>
      isRecord(recordQuestion) ? [{ ...recordQuestion, isSent: Boolean(path?.trim()) }] : [],
    ),
  ];
  const told = new Set(
    references
      .filter(({ reportedRequestId }) => reportedRequestId === clientMsgId)
      .map(({ meetingId }) => normalizeMeetingId(meetingId)),
  );
  return references.flatMap(({ meetingId, askFlowId, isSent }) => {
    const recordId = normalizeMeetingId(meetingId);
    if (!isSent || !recordId || told.has(recordId)) return [];
    told.add(recordId);
    const flow = typeof askFlowId === "string" && askFlowId !== "" ? { ask_flow_id: askFlowId } : {};
    return [{ record_id: recordId, conversation_id: conversationId, request_id: clientMsgId, ...flow }];
  });
}
