import { ASKED_AGAIN } from "#src/utils/chat/timeline/asked-again.ts";
import { t } from "#src/i18n/chat.ts";
import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { CHAT_ENTRY_REGISTRY, type ChatEntryId, contextForEntry } from "#src/utils/chat/chat-entry-registry.ts";
import { entryMetadataFromContext } from "#src/utils/chat/context.ts";
import { replyOfTurn } from "../events/hosts.ts";
import { chatFlows } from "../flows.ts";
import { currentChatResourceKey } from "../principal.ts";
import { findReplyRetryInput } from "../reply-retry.ts";
import type { SendOptions } from "../send/options.ts";
import { modeOf, modeOptions } from "../kept/sent-modes.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { getTurnIdForConv, messagePatch, messagesPatch, ownerOfTurn } from "../turns.ts";

/** Sends a failed message again, under the id that the device may know it by: so it never runs twice. */
export async function retryMessage(
  messageId: string,
  currentAgentId: string,
  hostEntryId?: ChatEntryId,
): Promise<void> {
  const { activeConversationId: convId, messagesByConv } = useChatStore.getState();
  if (convId === null || isContractMismatchActive()) return;
  const failed = messagesByConv[convId]?.find(({ id }) => id === messageId);
  if (failed?.userStatus !== "failed" || failed.outboundIntent?.kind === "steer") return;
  if (isGone(convId)) return tellUser("error", t("chat:session.unavailableOnDevice"));

  const { outboundIntent: intent } = failed;
  const reply = intent && replyOfTurn(convId, intent.turnId);
  // A turn that is over takes no answer any more: its text begins the next one.
  const isTooLate = reply !== undefined && isTerminal(reply);
  const resourceKey = currentChatResourceKey();
  const isSame = ({ id }: Message) => id === messageId;
  const sending: Message = { ...failed, userStatus: "sending" };
  useChatStore.setState((state) => messagePatch(state, convId, isSame, () => sending));
  // The message stays in view until the new one has taken its place, whatever happens on the way.
  let isReplaced = false;
  const onAccepted = () => {
    isReplaced = true;
    useChatStore.setState((state) =>
      messagesPatch(state, convId, (messages) => messages.filter((message) => !isSame(message))),
    );
  };
  try {
    await chatFlows.sendMessage(failed.content, currentAgentId, failed.attachments, {
      ...sendAgain(failed, hostEntryId),
      targetConversationId: convId,
      clientMsgId: failed.clientMsgId ?? failed.id,
      ...(intent && !isTooLate && { intent }),
      onAccepted,
    });
  } catch (error) {
    console.warn("[chat] sending again failed:", error);
  } finally {
    if (!isReplaced && currentChatResourceKey() === resourceKey) {
      useChatStore.setState((state) =>
        messagePatch(state, convId, isSame, (message) => ({ ...message, userStatus: "failed" })),
      );
    }
  }
}

/** The message that a reply answers; none for what an agent did unasked. */
export function inputOfReply(convId: string | null, messageId: string): Message | undefined {
  const messages = useChatStore.getState().messagesByConv[convId ?? ""] ?? [];
  const at = messages.findIndex(({ id }) => id === messageId);
  if (convId === null || at < 0) return undefined;
  return messages[at]?.role === "user" ? messages[at] : findReplyRetryInput(messages, at, convId, ownerOfTurn);
}

/** Asks the agent once more what it has answered already. The first answer stays. */
export async function retryAgentReply(
  messageId: string,
  currentAgentId: string,
  hostEntryId?: ChatEntryId,
): Promise<void> {
  const { activeConversationId: convId } = useChatStore.getState();
  if (convId === null || isContractMismatchActive()) return;
  const input = inputOfReply(convId, messageId);
  if (!input) return;
  const { outboundIntent: intent } = input;
  await chatFlows.sendMessage(input.content, currentAgentId, input.attachments, {
    ...sendAgain(input, hostEntryId),
    clientMsgId: ASKED_AGAIN + crypto.randomUUID(),
    ...(intent && intent.turnId === getTurnIdForConv(convId) && { intent }),
  });
}

function isGone(convId: string): boolean {
  return isChatSessionUnavailable(convId) || useChatStore.getState().sessionRouteRecoveryIds.includes(convId);
}

/** All that the message carried, as it may be sent from here today. */
function sendAgain(message: Message, hostEntryId: ChatEntryId | undefined): SendOptions {
  const inferred = entryMetadataFromContext(message.context);
  const entryId = hostEntryId ?? knownEntry(message.entryId) ?? inferred.entryId;
  const action = message.action ?? inferred.action;
  const context = contextForEntry(message.context, entryId, action);
  const { appElementAttachment, responseMode, goal, cameraVisualReference, quotes = null } = message;
  return {
    includePendingAttachments: false,
    entryId,
    quotes,
    skipHostContext: true,
    ...(action && { action }),
    ...(context.length > 0 && { context }),
    ...(appElementAttachment && { appElementAttachment }),
    ...modeOptions(modeOf(message), message.content),
    ...(responseMode !== undefined && { responseMode }),
    ...(goal && { goal }),
    ...(cameraVisualReference !== undefined && { cameraVisualReference }),
  };
}

const knownEntry = (id: string | undefined): ChatEntryId | undefined =>
  id !== undefined && Object.hasOwn(CHAT_ENTRY_REGISTRY, id) ? (id as ChatEntryId) : undefined;
