import { ListChecks, Target, X } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { ChosenMode } from "#src/stores/chat/kept/sent-modes.ts";

type ModeChipProps = { mode: ChosenMode; onRemove: () => void };

/** How the next message will be taken. */
export function ModeChip({ mode, onRemove }: ModeChipProps) {
  const { t } = useTranslation("chat");
  const Icon = mode === "plan" ? ListChecks : Target;
  return (
    <span className="ml-1 inline-flex h-7 items-center gap-1.5 rounded-control bg-brand-soft pr-1 pl-2.5 text-footnote font-medium text-accent">
      <Icon className="size-3.5" strokeWidth={1.75} aria-hidden />
      {t(`composer.mode.${mode}`)}
      <IconTooltipButton
        label={t("composer.modeOff")}
        className="grid size-5 cursor-pointer place-items-center rounded-chip hover:bg-fill-active"
        onClick={onRemove}
      >
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </span>
  );
}
