import { ChevronDown, ChevronUp, Search, X } from "lucide-react";
import type { KeyboardEvent } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { fieldBox } from "#src/components/ui/input.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { uiLocale, useTranslation } from "#src/i18n/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import type { PreviewFindState } from "./use-preview-find.ts";
import type { PreviewRepresentation } from "./use-representation.ts";

const STEP =
  "grid size-7 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill hover:text-primary";

type FindBarProps = {
  find: PreviewFindState;
  /** How often the search was asked for. */
  openings: number;
  onClose: () => void;
  className?: string;
};

/** The search of a preview: what is looked for, how often it is there, and the ways from one place to the next. */
export function FindBar({ find, openings, onClose, className }: FindBarProps) {
  const { t } = useTranslation();
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    find.navigate(event.shiftKey ? -1 : 1);
  };
  return (
    <search className={cn(fieldBox, "h-8 gap-0.5 pr-1 pl-2.5", className)}>
      <Search className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <input
        // A search that is asked for once more is written anew.
        key={openings}
        ref={enter}
        type="text"
        value={find.query}
        aria-label={t("preview.find.label")}
        placeholder={t("preview.find.label")}
        className="ml-1.5 min-w-16 flex-1 bg-transparent outline-none"
        onChange={(event) => find.changeQuery(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <FindResult find={find} />
      <IconTooltipButton label={t("preview.find.previous")} className={STEP} onClick={() => find.navigate(-1)}>
        <ChevronUp className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
      <IconTooltipButton label={t("preview.find.next")} className={STEP} onClick={() => find.navigate(1)}>
        <ChevronDown className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
      <IconTooltipButton label={t("preview.find.close")} className={STEP} onClick={onClose}>
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </search>
  );
}

function enter(field: HTMLInputElement | null): void {
  field?.focus({ preventScroll: true });
  field?.select();
}

function FindResult({ find: { query, source, count, activeIndex, limited } }: { find: PreviewFindState }) {
  const { t } = useTranslation();
  const result = () => {
    const { status } = source;
    if (status === "error" || status === "changed" || status === "unsupported") return t(`preview.find.${status}`);
    if (!query.trim()) return limited ? t("preview.find.partOnly") : "";
    if (status === "loading") return t("preview.find.reading");
    const found = count
      ? t("preview.find.position", {
          at: (activeIndex + 1).toLocaleString(uiLocale()),
          all: count.toLocaleString(uiLocale()),
        })
      : t("preview.find.nothing");
    return limited ? t("preview.find.inPart", { found }) : found;
  };
  const text = result();
  return (
    <span
      role="status"
      title={text}
      className="mr-1 max-w-[65%] min-w-0 truncate text-footnote text-tertiary tabular-nums"
    >
      {text}
    </span>
  );
}

type RepresentationControlsProps = {
  representation: PreviewRepresentation;
  /** The page of the original that the found text comes from. */
  page: number | undefined;
  onJump?: (page: number) => void;
};

export function RepresentationControls({ representation, page, onJump }: RepresentationControlsProps) {
  const { t } = useTranslation();
  const { mode, change, jump } = representation;
  return (
    <>
      <SegmentedControl
        ariaLabel={t("preview.find.representation")}
        value={mode}
        options={[
          { value: "original", label: t("preview.find.original") },
          { value: "parsed", label: t("preview.find.parsed") },
        ]}
        onChange={change}
        className="shrink-0"
      />
      {mode === "parsed" && page !== undefined && (
        <Button variant="ghost" size="sm" className="shrink-0" onClick={() => (onJump ?? jump)(page)}>
          {t("preview.find.sourcePage", { page })}
        </Button>
      )}
    </>
  );
}
