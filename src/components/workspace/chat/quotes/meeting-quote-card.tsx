import "#src/i18n/chat.ts";
import { ChevronRight, FileHeadphone, X } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/meeting.ts";

/** Makes a recording's title read like the name of a file. */
export const TOLV_FILE_SUFFIX = ".tolv";

type MeetingQuoteCardProps = {
  title: string;
  durationLabel?: string | undefined;
  onOpen?: (() => void) | undefined;
  /** Given while the message is still being written. */
  onRemove?: (() => void) | undefined;
};

/** A meeting that a message speaks of. */
export function MeetingQuoteCard({ title, durationLabel, onOpen, onRemove }: MeetingQuoteCardProps) {
  const { t } = useTranslation(["chat", "meeting"]);
  const label = t("meeting:quoteLabel");
  return (
    <span
      data-meeting-quote-card=""
      className="inline-flex h-[34px] w-fit max-w-[min(280px,78vw)] items-center rounded-[10px] border border-line-strong bg-elevated text-footnote text-secondary [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:stroke-[1.75] [&_svg]:text-rest"
    >
      <button
        type="button"
        disabled={!onOpen}
        aria-label={[`${label}: ${title}`, durationLabel].filter(Boolean).join(", ")}
        title={title}
        onClick={onOpen}
        className={cn(
          "flex h-full min-w-0 items-center gap-2 pl-3 enabled:cursor-pointer enabled:hover:text-primary",
          !onRemove && "pr-3",
        )}
      >
        {onRemove && <FileHeadphone aria-hidden />}
        <span className="truncate">
          {title}
          {onRemove && TOLV_FILE_SUFFIX}
        </span>
        {durationLabel && <span className="shrink-0 text-tertiary tabular-nums">· {durationLabel}</span>}
        {!onRemove && onOpen && <ChevronRight aria-hidden />}
      </button>
      {onRemove && (
        <button
          type="button"
          aria-label={t("chat:quote.removeOne", { index: 1, role: label })}
          onClick={onRemove}
          className="grid size-8 shrink-0 cursor-pointer place-items-center hover:text-primary [&_svg]:size-3.5"
        >
          <X aria-hidden />
        </button>
      )}
    </span>
  );
}
