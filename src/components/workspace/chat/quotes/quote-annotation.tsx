import { X } from "lucide-react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { quotedLines } from "./quote-preview.ts";

type QuoteAnnotationProps = {
  quote: QuotedRef;
  index: number;
  onJump?: ((quote: QuotedRef) => void) | undefined;
  onRemove?: ((index: number, quote: QuotedRef) => void) | undefined;
  /** The row is gone; the keyboard needs another place. */
  focusAfterRemoval: (index: number) => void;
};

/** One passage in the list of those that go along. */
export function QuoteAnnotation({ quote, index, onJump, onRemove, focusAfterRemoval }: QuoteAnnotationProps) {
  const { t } = useTranslation("chat");
  const role = t(quote.role === "user" ? "quote.userRole" : "quote.agentRole");
  const named = { index: index + 1, role };
  return (
    <li className="relative">
      <button
        type="button"
        data-quote-jump=""
        aria-label={t("quote.jumpTo", named)}
        onClick={() => onJump?.(quote)}
        className="grid min-h-11 w-full cursor-pointer gap-0.5 rounded-control py-2 pr-12 pl-3 text-left hover:bg-fill-hover"
      >
        <span className="text-caption text-tertiary">{role}</span>
        <span className="line-clamp-6 text-footnote wrap-anywhere whitespace-pre-wrap">{quotedLines(quote.text)}</span>
      </button>
      {onRemove && (
        <button
          type="button"
          data-quote-remove={index}
          aria-label={t("quote.removeOne", named)}
          onClick={() => {
            onRemove(index, quote);
            focusAfterRemoval(index);
          }}
          className="absolute top-0 right-0 grid size-11 cursor-pointer place-items-center rounded-control text-rest hover:text-primary"
        >
          <X className="size-3.5" strokeWidth={1.75} aria-hidden />
        </button>
      )}
    </li>
  );
}
