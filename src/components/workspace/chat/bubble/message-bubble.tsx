import { CircleAlert } from "lucide-react";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { MarkdownContent } from "../../chat-content/markdown/markdown-content.tsx";

type MessageBubbleProps = { message: Message; agentId: string };

/** One message, as plainly as it can be drawn. */
export const MessageBubble = ({ message, agentId }: MessageBubbleProps) =>
  message.role === "user" ? (
    <Said message={message} agentId={agentId} />
  ) : (
    <Answer message={message} agentId={agentId} />
  );

function Said({ message, agentId }: MessageBubbleProps) {
  const { t } = useTranslation("chat");
  return (
    <div className="grid justify-items-end gap-2 pb-5 pl-(--column-inset)">
      <p className="max-w-130 rounded-bubble rounded-br-lg bg-said px-4 py-2.5 text-body wrap-anywhere whitespace-pre-wrap">
        {message.content}
      </p>
      {message.userStatus === "failed" && (
        <p className="flex items-center gap-1.5 text-caption text-error">
          <CircleAlert className="size-3.5" strokeWidth={1.75} aria-hidden />
          {t("bubble.notSent")}
          <button
            type="button"
            className="cursor-pointer font-medium underline underline-offset-3"
            onClick={() => void useChatStore.getState().retryMessage(message.id, agentId)}
          >
            {t("bubble.sendAgain")}
          </button>
        </p>
      )}
    </div>
  );
}

function Answer({ message, agentId }: MessageBubbleProps) {
  const { t } = useTranslation("chat");
  const streamed = useChatStore(({ streamingByMsgId }) => streamingByMsgId[message.id]);
  const isRunning = message.agentStatus === "thinking" || message.agentStatus === "streaming";
  const texts = (message.activities ?? []).flatMap((row) =>
    row.kind === "text" && row.visible !== false && row.text ? [row] : [],
  );
  const body = streamed || message.streamingContent || message.content;
  return (
    <div className="grid gap-3 px-(--column-inset) pb-6">
      {isRunning && (
        <p className="flex h-7 items-center gap-2.5 text-small font-medium text-secondary">
          <Mark state="working" size={15} /> {t("bubble.working")}
        </p>
      )}
      {texts.length > 0
        ? texts.map((row) => (
            <MarkdownContent
              key={row.id}
              typography="chat"
              content={row.text}
              streaming={row.status === "streaming"}
              agentId={agentId}
            />
          ))
        : body && <MarkdownContent typography="chat" content={body} streaming={isRunning} agentId={agentId} />}
      {message.errorRecovery && <p className="text-small text-error">{message.errorRecovery.reason}</p>}
    </div>
  );
}
