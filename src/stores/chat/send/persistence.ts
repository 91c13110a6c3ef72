import { placeInHistory } from "../timeline/history-sources.ts";
import { getChatSendAckEvidence } from "../delivery/ack-evidence.ts";
import { getDeliveryReceipt } from "../delivery/receipts.ts";
import { useChatStore } from "../store.ts";
import { isPendingTurn, isUserMessage, turnToUserMsg } from "../turns.ts";

/**
 * What the device has of the message that started a turn: a stored row, its word alone, nothing that is proven, or
 * nothing that this page knows.
 */
export type TurnInputPersistence = "persisted" | "legacy-accepted" | "pending" | "unknown";

export function getTurnInputPersistenceState(turnId: string | null, convId: string | null): TurnInputPersistence {
  const owner = turnId ? turnToUserMsg.get(turnId) : undefined;
  if (!turnId || !convId || owner?.convId !== convId) return "unknown";
  const input = useChatStore.getState().messagesByConv[convId]?.findLast(isUserMessage(owner.msgId));
  if (!input || input.userStatus === "failed" || (input.turnId ?? turnId) !== turnId) return "unknown";
  if (isPendingTurn(turnId)) return "pending";
  if (placeInHistory(input) !== undefined) return "persisted";
  const evidence = getChatSendAckEvidence(turnId);
  const isAbout = evidence?.sessionId === convId && (evidence.clientMsgId ?? input.clientMsgId) === input.clientMsgId;
  if (isAbout && evidence.normalizedStatus !== "rejected") return evidence.messageId ? "persisted" : "legacy-accepted";
  if (getDeliveryReceipt(turnId)) return "pending";
  return input.userStatus === "sent" || input.userStatus === "read" ? "legacy-accepted" : "unknown";
}
