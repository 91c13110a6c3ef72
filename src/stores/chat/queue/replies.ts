import { clearDeliveryReceipt, deliveryReceiptKey } from "../delivery/receipts.ts";
import { letGoOn } from "../going-on.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { LiveBatch } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { getTurnIdForConv, isUserMessage, messagePatch, messagesPatch, ownerOfTurn } from "../turns.ts";
import { putIntoDraft } from "./back-in-composer.ts";
import { asNextTurn, withQueue } from "./waiting.ts";

/** Answers and steers: messages into a running turn, which the device takes, refuses for now or refuses for good. */

type Sent = { convId: string; message: Message };

/** A refusal names nothing but the message. */
function findSentReply(clientMsgId: string): Sent | undefined {
  if (!clientMsgId) return undefined;
  const isSent = (message: Message) =>
    isUserMessage(clientMsgId)(message) && (message.userStatus === "sent" || message.userStatus === "sending");
  for (const [convId, messages] of Object.entries(useChatStore.getState().messagesByConv)) {
    // Whose turn runs is no reply.
    const starter = ownerOfTurn(getTurnIdForConv(convId))?.msgId;
    const message = messages.findLast((one) => one.id !== starter && isSent(one));
    if (message) return { convId, message };
  }
  return undefined;
}

function refuse(
  { convId, message }: Sent,
  userStatus: "queued" | "failed",
  queue: (ids: readonly string[]) => readonly string[],
): void {
  const { id, clientMsgId = id, outboundIntent: intent } = message;
  if (intent) clearDeliveryReceipt(deliveryReceiptKey({ turnId: intent.turnId, command: intent.kind, clientMsgId }));
  if (intent?.kind === "answer") noteApprovalReply(convId, intent.turnId, "none", clientMsgId);
  useChatStore.setState((state) => ({
    // A failed answer can be given again; any other text is the user's to send as a message of its own.
    ...messagePatch(state, convId, isUserMessage(id), (one) => ({
      ...(userStatus === "failed" && intent?.kind === "answer" ? one : asNextTurn(one)),
      userStatus,
    })),
    ...withQueue(state, convId, queue),
  }));
  // The turn may have ended before, and what stands behind the message waits for nothing else.
  letGoOn(convId);
}

/** The device refused an answer or a steer, because a turn runs: it waits in the queue. */
export function requeueRejectedReply(clientMsgId: string): boolean {
  const sent = findSentReply(clientMsgId);
  if (!sent) return false;
  const { id } = sent.message;
  refuse(sent, "queued", (ids) => (ids.includes(id) ? ids : [...ids, id]));
  return true;
}

/** The device refused an answer or a steer for good. The turn runs on, and may wait for exactly this answer. */
export function failRejectedReply(clientMsgId: string): boolean {
  const sent = findSentReply(clientMsgId);
  if (!sent) return false;
  refuse(sent, "failed", (ids) => ids.filter((id) => id !== sent.message.id));
  return true;
}

const factPatch = (state: ChatState, convId: string, fact: Omit<LiveBatch, "source">): Partial<ChatState> =>
  messagesPatch(state, convId, (messages) => reduce(messages, { source: "local", ...fact }));

/** The device has confirmed the answer: the turn waits no longer. */
export function noteReplyAnsweredWithinTurn(convId: string, turnId: string, questionItemId?: string): void {
  const question = questionItemId === undefined ? {} : { replyToQuestionItemId: questionItemId };
  useChatStore.setState((state) => factPatch(state, convId, { replyInTurn: turnId, ...question }));
}

export function noteApprovalReply(
  convId: string,
  turnId: string,
  reply: "pending" | "unmatched" | "none",
  clientMsgId: string,
): void {
  const approvalReply = { turnId, state: reply, clientMsgId };
  useChatStore.setState((state) => factPatch(state, convId, { approvalReply }));
}

/** An answer or steer that can't be delivered goes back into the composer. `remove` takes it out of the timeline. */
export function restoreTurnIntentDraft(convId: string, message: Message, remove: boolean): void {
  const leaves = putIntoDraft(convId, message) && remove;
  useChatStore.setState((state) => ({
    ...messagesPatch(state, convId, (messages) =>
      messages.flatMap((one) => {
        if (one.id !== message.id) return [one];
        return leaves ? [] : [{ ...one, userStatus: "failed" as const }];
      }),
    ),
    ...withQueue(state, convId, (ids) => ids.filter((id) => id !== message.id)),
  }));
}
