import { t } from "#src/i18n/chat.ts";
import { tellUser } from "#src/utils/notices.ts";
import { conversationActivationPatch } from "../activation.ts";
import { composerAttachmentsOf, isSameAttachment, withComposerAttachments } from "../composer-attachments.ts";
import { normalizeQuotedRefs, quotedRefsEqual } from "#src/utils/chat/converters/quotes.ts";
import { isGuideWelcomeTrigger } from "#src/utils/chat/guide-welcome.ts";
import { keepUnsent } from "../kept/unsent.ts";
import { hasQueueRoom, withItsFiles, withQueue } from "../queue/waiting.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { Message, QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { pendingTurnId, turnPatch } from "../turns.ts";

export type Admission = {
  convId: string;
  message: Message;
  /** The composer whose files went into the message. */
  sourceKey: string | null | undefined;
  preserveActive: boolean;
};

/**
 * Puts a message into its conversation, in one step: either the conversation is kept for its turn, or it waits behind
 * what runs there. Undefined when too many wait already; then nothing has changed.
 */
export function admitMessage({ convId, message, sourceKey, preserveActive }: Admission): Message | undefined {
  const state = useChatStore.getState();
  const queue = state.messageQueue[convId] ?? [];
  // An answer or a steer belongs to the turn that runs.
  const { outboundIntent: intent } = message;
  const isReply = intent !== undefined;
  const waits = !isReply && (state.turnIdBySession.has(convId) || queue.length > 0);
  if (waits && !hasQueueRoom(state, convId)) {
    tellUser("warning", t("chat:queueFull"), { id: "chat:queueFull" });
    return undefined;
  }
  const admitted: Message = {
    ...(waits ? message : withItsFiles(message)),
    userStatus: waits ? "queued" : "sending",
    // A turn that ends before it has taken a steer up leaves it to the queue, as the next message.
    ...(intent?.kind === "steer" && { steerPendingAt: Date.now(), steerTurnId: intent.turnId }),
  };
  useChatStore.setState({
    messagesByConv: {
      ...state.messagesByConv,
      [convId]: [...withoutFailedWelcome(state.messagesByConv[convId] ?? [], message), admitted],
    },
    ...(waits && queuePatch(state, convId, message.id)),
    ...(intent?.kind === "steer" && withSteer(state, convId, message.id)),
    ...(!waits && !isReply && turnPatch(state, convId, pendingTurnId(message.id))),
    ...consumedAttachments(state, message, sourceKey),
    ...(!preserveActive && state.activeConversationId !== convId && conversationActivationPatch(state, convId)),
  });
  keepUnsent(convId, withItsFiles(admitted));
  return admitted;
}

/** Behind what was put into the turn before it, and before what still waits. */
function withSteer(state: ChatState, convId: string, msgId: string): Partial<ChatState> {
  const isSteered = (id: string) =>
    state.messagesByConv[convId]?.some((one) => one.id === id && one.steerTurnId !== undefined);
  return withQueue(state, convId, (ids) => ids.toSpliced(ids.findLastIndex(isSteered) + 1, 0, msgId));
}

/** Someone who writes again wants the queue to go on, if nothing stands in it. */
function queuePatch(state: ChatState, convId: string, msgId: string): Partial<ChatState> {
  const { messageQueue, pausedQueues } = state;
  const isFirst = !messageQueue[convId]?.length;
  return {
    ...withQueue(state, convId, (ids) => [...ids, msgId]),
    ...(isFirst && pausedQueues[convId] && { pausedQueues: { ...pausedQueues, [convId]: false } }),
  };
}

/** The guide hands over once, however often it has to try. */
function withoutFailedWelcome(messages: Message[], message: Message): Message[] {
  if (!isGuideWelcomeTrigger(message)) return messages;
  const isEarlierTry = (one: Message) =>
    one.role === "user" &&
    one.userStatus === "failed" &&
    one.clientMsgId === message.clientMsgId &&
    isGuideWelcomeTrigger(one);
  return messages.filter((one) => !isEarlierTry(one));
}

/** The same file may lie in another composer, and stays there. So does what is still chosen in the library. */
function consumedAttachments(state: ChatState, message: Message, sourceKey: string | null | undefined) {
  const { attachments: sent } = message;
  if (sourceKey === undefined || !sent) return {};
  const held = composerAttachmentsOf(state, sourceKey);
  const left = held.filter(
    (attachment) => attachment.followsSelection || !sent.some((one) => isSameAttachment(one, attachment)),
  );
  return withComposerAttachments(state, sourceKey, left).patch;
}

/** Takes the quotes that went into a message out of the composer that they were chosen in. */
export function consumePendingQuotes(convId: string, sent: readonly QuotedRef[]): void {
  if (sent.length === 0) return;
  useChatStore.setState(({ pendingQuotesByConv }) => {
    const { [convId]: staged = [], ...others } = pendingQuotesByConv;
    const isSent = (quote: QuotedRef) => sent.some((one) => quotedRefsEqual([one], normalizeQuotedRefs([quote])));
    const left = staged.filter((quote) => !isSent(quote));
    if (left.length === staged.length) return {};
    return { pendingQuotesByConv: left.length > 0 ? { ...others, [convId]: left } : others };
  });
}
