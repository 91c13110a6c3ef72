import { useEffect } from "react";
import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { readableText } from "#src/utils/chat-text/readable-text.ts";
import { stripMarkdownPreview } from "#src/utils/chat/converters/markdown-preview.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { dividerReasonOfMessage } from "./divider-reason.ts";

const MOST = 4;

/** What it says here: the user's words as they are, and an agent's in one plain piece. */
function wordsOf(message: Message): string {
  const text = readableText(message);
  if (message.visible === false || dividerReasonOfMessage(text)) return "";
  return message.role === "agent" ? stripMarkdownPreview(text) : text.trim();
}

/** How the chat ended that was put away, so that the next one doesn't begin in the empty. */
export function ArchivedTail({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("apps");
  const messages = useChatStore(({ messagesByConv }) => messagesByConv[sessionId]);
  const isKnown = messages !== undefined;
  useEffect(() => {
    const agentId = agentIdFromSessionId(sessionId);
    if (isKnown || !agentId) return;
    void useChatStore.getState().loadChatSessionHistory(agentId, sessionId, { preserveActiveConversation: true });
  }, [sessionId, isKnown]);
  const last = messages?.filter(wordsOf).slice(-MOST) ?? [];
  if (!last.length) return null;
  return (
    <div role="group" aria-label={t("chatSidebar.earlier")} className="grid gap-4 pt-2 pb-3 text-small opacity-55">
      {last.map((message) => (
        <p
          key={message.id}
          className={cn(
            "line-clamp-6 wrap-anywhere whitespace-pre-wrap",
            message.role === "user" && "max-w-[85%] justify-self-end rounded-[14px] bg-said px-4 py-2.5",
          )}
        >
          {wordsOf(message)}
        </p>
      ))}
    </div>
  );
}
