import { t } from "#src/i18n/chat.ts";
import { buildQuotedRef } from "#src/utils/chat/converters/quotes.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { tellUser } from "#src/utils/notices.ts";
import { buildMessageActionText } from "./message-actions.tsx";
import { useMessageContext } from "./surroundings.ts";

/** Takes a message's text along with the next one, and puts the cursor where that is written. */
export function useQuote(message: Message, content: string): (() => void) | undefined {
  const { conversationId } = useMessageContext();
  const quote = buildQuotedRef(message, buildMessageActionText(content, message.role !== "user"));
  if (!conversationId || !quote) return undefined;
  return () => {
    const { addPendingQuote, requestComposerFocus } = useChatStore.getState();
    const outcome = addPendingQuote(conversationId, quote);
    if (outcome === "limit" || outcome === "unsupported")
      tellUser("warning", t("chat:quote.noMore"), { id: "chat-quotes" });
    else requestComposerFocus(conversationId);
  };
}
