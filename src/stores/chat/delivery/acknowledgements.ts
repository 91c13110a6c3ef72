import { boundedId, type ChatEvent } from "#shared/chat-protocol.ts";
import { count } from "#shared/readers.ts";

const NORMALIZED_STATUSES = ["accepted", "duplicate_in_flight", "completed", "rejected"] as const;
export type DeliveryOutcome = (typeof NORMALIZED_STATUSES)[number];

/** What the device said of one message. */
export type ChatSendAckEvidence = {
  normalizedStatus: DeliveryOutcome;
  turnId: string;
  sessionId: string;
  clientMsgId?: string;
  messageId?: number;
  seq?: number;
  /** The turn that already carries this message. */
  duplicateOf?: string;
  errorCode?: string;
};

/** The message that an acknowledgement may mean, as this page sent it. */
export type PendingSend = { turnId: string; sessionId: string; clientMsgId?: string };
export type ResolvePendingSend = (named: { turnId?: string; clientMsgId?: string }) => PendingSend | undefined;

/** Null when the frame contradicts itself or the message it could mean; a wrong proof is worse than none. */
export function normalizeChatSendAck(
  { turn_id, data }: ChatEvent,
  resolvePending?: ResolvePendingSend,
): ChatSendAckEvidence | null {
  const ids = [data["turn_id"], turn_id, data["client_msg_id"], data["session_id"], data["orig_turn_id"]];
  if (ids.some((id) => id !== undefined && id !== null && id !== "" && boundedId(id) === undefined)) return null;
  const [dataTurnId, envelopeTurnId, ownClientMsgId, ownSessionId, duplicateOf] = ids.map((id) => boundedId(id));
  if (dataTurnId && envelopeTurnId && dataTurnId !== envelopeTurnId) return null;
  const named = dataTurnId ?? envelopeTurnId;

  const pending = resolvePending?.({
    ...(named && { turnId: named }),
    ...(ownClientMsgId && { clientMsgId: ownClientMsgId }),
  });
  const contradicts = (own: string | undefined, sent: string | undefined) => own !== undefined && own !== sent;
  if (
    pending &&
    (contradicts(named, pending.turnId) ||
      contradicts(ownSessionId, pending.sessionId) ||
      contradicts(ownClientMsgId, pending.clientMsgId))
  ) {
    return null;
  }

  const turnId = named ?? pending?.turnId;
  const sessionId = ownSessionId ?? pending?.sessionId;
  const clientMsgId = ownClientMsgId ?? pending?.clientMsgId;
  const messageId = count(data["message_id"]);
  const seq = count(data["seq"]);
  const errorCode = boundedId(data["code"]);
  const stored = duplicateOf !== undefined && (messageId !== undefined || seq !== undefined);
  const normalizedStatus = outcomeOf(data, stored);
  if (!turnId || !sessionId || !normalizedStatus) return null;
  return {
    normalizedStatus,
    turnId,
    sessionId,
    ...(clientMsgId && { clientMsgId }),
    ...(messageId !== undefined && { messageId }),
    ...(seq !== undefined && { seq }),
    ...(duplicateOf && { duplicateOf }),
    ...(errorCode && { errorCode }),
  };
}

function outcomeOf({ status, accepted, duplicate }: Record<string, unknown>, stored: boolean) {
  const said = NORMALIZED_STATUSES.find((known) => known === status);
  if (said) return said;
  if (accepted === false) return "rejected";
  if (accepted !== true) return undefined;
  if (duplicate !== true) return "accepted";
  return stored ? "completed" : "duplicate_in_flight";
}

/** What the device said of an answer or a steer. */
export type InboundReplyAck = {
  clientMsgId: string;
  turnId: string;
  /** "steer", "answered_clarify", "answered_approval", "unmatched_approval" or a newer word. */
  outcome: string;
  accepted: boolean;
  duplicate: boolean;
  messageId?: number;
  hostTurnId?: string;
  replyToItemId?: string;
};

export function normalizeInboundReplyAck({ turn_id, data }: ChatEvent): InboundReplyAck | null {
  const outcome = boundedId(data["outcome"]);
  const clientMsgId = boundedId(data["client_msg_id"]);
  const turnId = boundedId(data["turn_id"]) ?? boundedId(turn_id);
  if (!outcome || !clientMsgId || !turnId) return null;
  const messageId = count(data["message_id"]);
  const hostTurnId = boundedId(data["host_turn_id"]);
  const replyToItemId = boundedId(data["reply_to_item_id"]);
  return {
    clientMsgId,
    turnId,
    outcome,
    accepted: data["accepted"] !== false,
    duplicate: data["duplicate"] === true,
    ...(messageId !== undefined && { messageId }),
    ...(hostTurnId && { hostTurnId }),
    ...(replyToItemId && { replyToItemId }),
  };
}
