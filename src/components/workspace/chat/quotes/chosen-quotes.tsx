import { ChevronDown, Quote, X } from "lucide-react";
import { useRef, useState } from "react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { t, useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { tellUser } from "#src/utils/notices.ts";
import { BEHIND_COMPOSER } from "../behind-composer.ts";
import { useIsStayingQuote } from "../composer/taken-along.ts";
import { MeetingQuoteCard } from "./meeting-quote-card.tsx";
import { QuoteAnnotation } from "./quote-annotation.tsx";
import { quotePreview } from "./quote-preview.ts";

type Placed = { quote: QuotedRef; at: number };
const NONE: readonly QuotedRef[] = [];

const strip = cn(BEHIND_COMPOSER, "flex items-center gap-2 pr-2 pl-4 text-footnote text-secondary");

/** What goes along with the next message: meetings, and passages of earlier messages. */
export function ChosenQuotes({ conversationId }: { conversationId: string }) {
  const quotes = useChatStore(({ pendingQuotesByConv }) => pendingQuotesByConv[conversationId]) ?? NONE;
  const remove = (at: number) => useChatStore.getState().removePendingQuote(conversationId, at);
  const isStaying = useIsStayingQuote();
  const placed = quotes.map((quote, at) => ({ quote, at })).filter(({ quote }) => isStaying(quote));
  const meetings = placed.filter(({ quote }) => quote.meetingId);
  const passages = placed.filter(({ quote }) => !quote.meetingId);
  return (
    <>
      {meetings.length > 0 && (
        <div className={cn(strip, "flex-wrap pl-2")}>
          {meetings.map(({ quote: { meetingId, meetingTitle, meetingDuration, text }, at }) => (
            <MeetingQuoteCard
              key={meetingId}
              title={meetingTitle ?? quotePreview(text)}
              durationLabel={meetingDuration}
              onRemove={() => remove(at)}
            />
          ))}
        </div>
      )}
      {passages.length > 0 && <Passages conversationId={conversationId} passages={passages} onRemove={remove} />}
    </>
  );
}

async function jumpTo(conversationId: string, { sourceMessageId, localMsgId }: QuotedRef): Promise<void> {
  for (const messageId of new Set([sourceMessageId, localMsgId]))
    if (messageId && (await useChatStore.getState().loadAroundMessage(conversationId, messageId))) return;
  tellUser("info", t("chat:quote.gone"));
}

type PassagesProps = {
  conversationId: string;
  passages: readonly Placed[];
  onRemove: (at: number) => void;
};

function Passages({ conversationId, passages, onRemove }: PassagesProps) {
  const { t } = useTranslation("chat");
  const [isOpen, setOpen] = useState(false);
  const list = useRef<HTMLUListElement>(null);
  const [first] = passages;
  const shown = passages.length > 1 ? t("quote.several", { count: passages.length }) : quotePreview(first!.quote.text);
  const focusAfterRemoval = (index: number) => {
    if (passages.length === 1) useChatStore.getState().requestComposerFocus(conversationId);
    const left = [...(list.current?.querySelectorAll<HTMLElement>("[data-quote-remove]") ?? [])].toSpliced(index, 1);
    left.at(Math.min(index, left.length - 1))?.focus();
  };
  return (
    <div className={strip}>
      <AnchoredPopover
        open={isOpen}
        onOpenChange={setOpen}
        placement="topLeft"
        className="flex-1"
        contentClassName="w-100"
        trigger={
          <button
            type="button"
            aria-expanded={isOpen}
            className="flex min-w-0 cursor-pointer items-center gap-2 hover:text-primary"
            onClick={() => setOpen(!isOpen)}
          >
            <Quote className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
            <span className="truncate">{shown}</span>
            <ChevronDown className="size-3.5 shrink-0 rotate-180 text-rest" strokeWidth={1.75} aria-hidden />
          </button>
        }
      >
        <ul ref={list}>
          {passages.map(({ quote, at }, index) => (
            <QuoteAnnotation
              key={quote.sourceMessageId ?? quote.localMsgId ?? `${index} ${quote.text}`}
              quote={quote}
              index={index}
              onJump={() => {
                setOpen(false);
                void jumpTo(conversationId, quote);
              }}
              onRemove={() => onRemove(at)}
              focusAfterRemoval={focusAfterRemoval}
            />
          ))}
        </ul>
      </AnchoredPopover>
      {passages.length === 1 && (
        <button
          type="button"
          aria-label={t("quote.remove")}
          title={t("quote.remove")}
          className="grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-hover hover:text-primary"
          onClick={() => onRemove(first!.at)}
        >
          <X className="size-3.5" strokeWidth={1.75} aria-hidden />
        </button>
      )}
    </div>
  );
}
