import { BoundedMap } from "#shared/bounded-map.ts";
import { boundedId, type ChatEvent } from "#shared/chat-protocol.ts";
import { t } from "#src/i18n/chat.ts";
import { tellUser } from "#src/utils/notices.ts";
import { chatErrorPresentation } from "#src/utils/chat/converters/errors/index.ts";
import { someText } from "#src/utils/chat/converters/wire-items.ts";
import { clearDeliveryReceipt, getDeliveryReceipt } from "../delivery/receipts.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { chatFlows } from "../flows.ts";
import { notifyTurnObserver } from "../observers.ts";
import { useChatStore } from "../store.ts";
import { getTurnIdForConv, isUserMessage, messagePatch, ownerOfTurn } from "../turns.ts";
import { newReply, replyOfTurn } from "./hosts.ts";
import type { Apply } from "./origin.ts";
import { settleEndedTurn } from "./turn-end.ts";
import { applyToReply } from "./turn-frames.ts";

/** The device refused what it was sent, or a turn has failed. */
export const applyError: Apply = (event, origin) => {
  const { turn_id: turnId, data } = event;
  const { code, client_msg_id } = data;
  const isBusy = code === "turn_in_flight";
  const named = boundedId(client_msg_id);
  // Of a message that begins a turn its turn tells more.
  const replyId = turnId && getDeliveryReceipt(turnId)?.clientMsgId === named ? undefined : named;
  if (code === "steer_unavailable") return giveUpSteer(origin.sessionId, turnId, replyId);
  if (replyId && (isBusy ? chatFlows.requeueRejectedReply(replyId) : chatFlows.failRejectedReply(replyId))) return;
  if (!turnId) return;
  if (isBusy) {
    chatFlows.settleTurnLoser(turnId, origin.sessionId, boundedId(data["active_turn_id"]), "queued");
  } else if (!refuseMessage(turnId, data) && !isTurnRecentlyEnded(turnId)) {
    notifyTurnObserver(event);
    const reply = replyOfTurn(origin.sessionId, turnId);
    const isExpected = ownerOfTurn(turnId) !== undefined || getTurnIdForConv(origin.sessionId) === turnId;
    const isKnown = reply !== undefined || isExpected;
    if (isKnown) applyToReply(event, origin.sessionId, reply ?? newReply(turnId, event.ts));
    settleEndedTurn(origin, turnId);
    // Only the history knows whether there was such a turn, and what it said in frames that never came.
    void chatFlows.loadIncrementalHistory(origin.sessionId);
  }
};

/**
 * Before the device has proven that it keeps a message, its error means that the message is still only here. What waits
 * behind it goes on.
 */
export function refuseMessage(turnId: string, data: ChatEvent["data"]): boolean {
  const receipt = clearDeliveryReceipt(turnId);
  if (!receipt) return false;
  // Its conversation was deleted while it was on its way, and the user has been told where its text is now.
  if (useChatStore.getState().locallyDeletedSessionIds.includes(receipt.convId)) return true;
  const [message, reason] = [data["message"], data["reason"]].map(someText);
  tellUser("error", chatErrorPresentation(data["code"], message, undefined, reason).content);
  useChatStore.setState((state) =>
    messagePatch(state, receipt.convId, isUserMessage(receipt.userMsgId), (one) => ({ ...one, isRefused: true })),
  );
  chatFlows.markUserMessageFailed(receipt.convId, receipt.userMsgId, turnId);
  return true;
}

const notified = new BoundedMap<string, true>();

/** The turn had ended before the remark came. It kept its place in the queue and goes out as a message of its own. */
function giveUpSteer(convId: string, turnId: string | undefined, replyId: string | undefined): void {
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const remark = messages.find(
    ({ id, clientMsgId = id, steerTurnId, steerPendingAt }) =>
      steerPendingAt !== undefined && (clientMsgId === replyId || steerTurnId === turnId),
  );
  if (remark) chatFlows.requeueRejectedReply(remark.clientMsgId ?? remark.id);
  const steeredTurn = turnId ?? remark?.steerTurnId;
  if (steeredTurn === undefined || notified.has(steeredTurn)) return;
  notified.set(steeredTurn, true);
  tellUser("info", t("chat:steerTooLate"));
}
