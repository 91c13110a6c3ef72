import { t } from "#src/i18n/index.ts";
import { isValidTurnIntent } from "#src/services/chat/chat-frames.ts";
import { tellUser } from "#src/utils/notices.ts";
import { armDeliveryReceipt, unprovenMessageIds } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { agentIdForConversation, getTurnIdForConv } from "../turns.ts";
import { wayOut } from "./way-out.ts";

/** Sends an answer or a steer into the running turn. */
export function dispatchTurnIntent(convId: string, message: Message): void {
  const { clientMsgId = message.id } = message;
  send(convId, message).catch((error: unknown) => {
    console.warn("[chat] a message into the running turn didn't get out:", error);
    if (message.outboundIntent?.kind !== "answer") return void chatFlows.requeueRejectedReply(clientMsgId);
    chatFlows.restoreTurnIntentDraft(convId, message, true);
    const mayBeSent = isValidTurnIntent(message.outboundIntent.turnId, message.content, clientMsgId);
    // The answer may have been one press, and now its words stand where the user hasn't written any.
    if (mayBeSent) tellUser("error", t("chat:composer.notSent"), { id: "chat-not-sent", cause: error });
    else tellUser("warning", t("chat:composer.answerTooLong"), { id: "chat-not-sent" });
  });
}

/**
 * The page follows a turn over a new connection. Answers that went out over the old one may have been lost with it;
 * the device knows them by their ids.
 */
export function repeatUnprovenAnswers(convId: string): void {
  const unproven = new Set(unprovenMessageIds(convId));
  const messages = unproven.size > 0 ? (useChatStore.getState().messagesByConv[convId] ?? []) : [];
  const agentId = agentIdForConversation(convId) ?? "";
  for (const { id, clientMsgId = id, content, outboundIntent: intent } of messages) {
    if (intent?.kind !== "answer" || !unproven.has(id)) continue;
    chatFlows
      .chatClientFor(agentId, convId)
      .then((client) => client.answer(intent.turnId, intent.questionItemId, content, clientMsgId))
      .catch((error: unknown) => console.warn("[chat] an answer can't be repeated:", error));
  }
}

async function send(convId: string, { id, clientMsgId = id, content, outboundIntent: intent }: Message): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (!intent || !agentId) throw new Error("nothing to send it into");
  const { turnId, kind } = intent;
  const client = await wayOut(agentId, convId, { isWanted: () => getTurnIdForConv(convId) === turnId });
  const isSent =
    kind === "steer"
      ? client.steer(turnId, content, clientMsgId)
      : client.answer(turnId, intent.questionItemId, content, clientMsgId);
  if (!isSent) throw new Error("the socket took nothing");
  if (kind === "answer") chatFlows.noteApprovalReply(convId, turnId, "pending", clientMsgId);
  armDeliveryReceipt(
    { turnId, agentId, sessionId: convId, convId, userMsgId: id, clientMsgId, command: kind },
    chatFlows.onDeliveryReceiptTimeout,
  );
}
