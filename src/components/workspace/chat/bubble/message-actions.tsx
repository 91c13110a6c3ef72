import { Check, Copy, type LucideIcon, Quote, RefreshCw } from "lucide-react";
import { type MouseEventHandler, useMemo, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { useCopied } from "#src/hooks/use-copied.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { markedWithin } from "#src/utils/marked-text.ts";
import { singleClick } from "../single-click.ts";
import { formatMessageTimestamp } from "./message-timestamp.ts";
import { useMessageContext } from "./surroundings.ts";

/** The message's own time, and the time that decides how much of it is told. */
export type MessageTime = { at: number; asOf: number };

/** What a copied message reads like elsewhere. The user's own words stay as they are. */
export const buildMessageActionText = (content: string, isAgent: boolean): string =>
  isAgent ? cleanTimelineText(content).trim() : content;

const copyAnswer = (text: string): Promise<boolean> =>
  import("../../chat-content/markdown/copy-answer.tsx").then(
    (module) => module.copyAnswer(text),
    () => copyTextToClipboard(text),
  );

type MessageActionsProps = {
  content: string;
  isAgent: boolean;
  onRegenerate?: (() => void) | undefined;
  /** Hears what is marked in the message. */
  onQuote?: ((marked: string | undefined) => void) | undefined;
  time?: MessageTime | undefined;
};

export function MessageActions({ content, isAgent, onRegenerate, onQuote, time }: MessageActionsProps) {
  const { t } = useTranslation("chat");
  const { isCopied, sayCopied, takeBack } = useCopied();
  const text = useMemo(() => buildMessageActionText(content, isAgent), [content, isAgent]);
  const row = useRef<HTMLDivElement>(null);
  const copy = () => {
    sayCopied();
    void (isAgent ? copyAnswer : copyTextToClipboard)(text).then((isThere) => isThere || takeBack());
  };
  const quote = onQuote && (
    <Action
      icon={Quote}
      label={t("quote.action")}
      // What is marked stays marked.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onQuote(markedWithin(row.current?.closest("article")))}
    />
  );
  const when = time && <MessageTimestamp time={time} isAgent={isAgent} />;
  return (
    <div
      ref={row}
      data-message-actions=""
      className={cn("flex h-6.5 items-center gap-0.5 text-rest select-none", isAgent ? "-ml-1.5" : "justify-end")}
    >
      {!isAgent && when}
      {!isAgent && quote}
      {text.trim() && (
        <Action
          icon={isCopied ? Check : Copy}
          label={t(isCopied ? "copied" : "copy")}
          className={isCopied ? "text-success" : undefined}
          onClick={copy}
        />
      )}
      {isAgent && quote}
      {isAgent && onRegenerate && <Regenerate onClick={onRegenerate} />}
      {isAgent && when}
    </div>
  );
}

/** Not while the agent answers. All messages hear of that, so it draws no more of them than it must. */
function Regenerate({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation("chat");
  const { conversationId } = useMessageContext();
  const isBusy = useChatStore(({ turnIdBySession }) => turnIdBySession.has(conversationId ?? ""));
  return isBusy ? null : <Action icon={RefreshCw} label={t("regenerate")} onClick={onClick} />;
}

type ActionProps = {
  icon: LucideIcon;
  label: string;
  className?: string | undefined;
  onMouseDown?: MouseEventHandler;
  onClick: () => void;
};

const Action = ({ icon: Icon, label, className, onMouseDown, onClick }: ActionProps) => (
  <IconTooltip label={label}>
    <button
      type="button"
      aria-label={label}
      className={cn(
        "grid size-6.5 cursor-pointer place-items-center rounded-chip transition-colors hover:bg-fill-hover hover:text-primary",
        className,
      )}
      onMouseDown={onMouseDown}
      onClick={singleClick(onClick)}
    >
      <Icon className="size-3.5" strokeWidth={1.75} aria-hidden />
    </button>
  </IconTooltip>
);

/** Shows while its message has the pointer or the focus; otherwise it isn't marked along with the text, either. A bubble inside an agent's message has a time of its own. */
export function MessageTimestamp({ time, isAgent = true }: { time: MessageTime; isAgent?: boolean }) {
  const label = formatMessageTimestamp(time.at, time.asOf);
  if (!label) return null;
  return (
    <time
      dateTime={new Date(time.at).toISOString()}
      className={cn(
        "text-caption whitespace-nowrap text-tertiary tabular-nums invisible shown-near transition-[opacity,visibility] touch:visible",
        isAgent
          ? "ml-2 group-focus-within/agent:visible group-focus-within/agent:opacity-100 group-hover/agent:visible group-hover/agent:opacity-100 group-has-[[data-message-bubble]:focus-within]/agent:opacity-0 group-has-[[data-message-bubble]:hover]/agent:opacity-0"
          : "mr-2 group-focus-within/said:visible group-focus-within/said:opacity-100 group-hover/said:visible group-hover/said:opacity-100",
      )}
    >
      {label}
    </time>
  );
}
