import { Quote, X } from "lucide-react";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { quotePreview } from "./quote-preview.ts";

/** The passages that go along with the next message. */
export function ChosenQuotes({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation("chat");
  const quotes = useChatStore(({ pendingQuotesByConv }) => pendingQuotesByConv[conversationId]);
  return quotes?.map(({ text }, at) => (
    <div
      key={`${at} ${text}`}
      className="mx-2 -mb-4 flex items-center gap-2 rounded-card bg-canvas pt-1.5 pr-2 pb-5.5 pl-4 text-footnote text-secondary shadow-[inset_0_0_0_1px_var(--line)]"
    >
      <Quote className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <span className="min-w-0 flex-1 truncate">{quotePreview(text)}</span>
      <button
        type="button"
        aria-label={t("quote.remove")}
        title={t("quote.remove")}
        className="grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-hover hover:text-primary"
        onClick={() => useChatStore.getState().removePendingQuote(conversationId, at)}
      >
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </button>
    </div>
  ));
}
