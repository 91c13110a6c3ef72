import { armDeliveryReceipt } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import type { Message } from "../timeline/records.ts";
import { agentIdForConversation } from "../turns.ts";

/** Sends an answer or a steer into the running turn. */
export function dispatchTurnIntent(convId: string, message: Message): void {
  const { clientMsgId = message.id } = message;
  send(convId, message).catch((error: unknown) => {
    console.warn("[chat] a message into the running turn didn't get out:", error);
    if (message.outboundIntent?.kind === "answer") chatFlows.restoreTurnIntentDraft(convId, message, true);
    else chatFlows.requeueRejectedReply(clientMsgId);
  });
}

async function send(convId: string, { id, clientMsgId = id, content, outboundIntent: intent }: Message): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (!intent || !agentId) throw new Error("nothing to send it into");
  const { turnId, kind } = intent;
  const client = await chatFlows.chatClientFor(agentId, convId);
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
