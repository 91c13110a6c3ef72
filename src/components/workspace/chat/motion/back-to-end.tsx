import { ArrowDown } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";

type BackToEndProps = { isShown: boolean; onClick: () => void };

/** The way back for who has read elsewhere. */
export function BackToEnd({ isShown, onClick }: BackToEndProps) {
  const { t } = useTranslation("chat");
  if (!isShown) return null;
  return (
    <div className="motion-fade pointer-events-none absolute inset-x-0 bottom-3 z-10 flex justify-center">
      <IconTooltipButton
        label={t("panel.toEnd")}
        className="pointer-events-auto grid size-8 cursor-pointer place-items-center rounded-full bg-elevated text-secondary shadow-float transition-colors hover:text-primary"
        onClick={onClick}
      >
        <ArrowDown className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </div>
  );
}
