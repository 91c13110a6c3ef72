import { X } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type FloatingSelectionBarProps = {
  children: ReactNode;
  ariaLabel?: string;
  selectionLabel: string;
  onCancel: () => void;
  disabled?: boolean;
};

const Line = () => <span aria-hidden className="h-5 w-px shrink-0 bg-line-strong" />;

/** What can be done with everything that is selected. It performs nothing itself. */
export function FloatingSelectionBar({
  children,
  ariaLabel,
  selectionLabel,
  onCancel,
  disabled = false,
}: FloatingSelectionBarProps) {
  const { t } = useTranslation("content");
  return (
    <div className="pointer-events-none absolute inset-x-4 bottom-5 z-40 flex justify-center">
      <div
        role="toolbar"
        aria-label={ariaLabel ?? selectionLabel}
        className="pointer-events-auto flex h-12 max-w-full items-center gap-2 overflow-x-auto overscroll-x-contain rounded-composer bg-elevated px-2 text-small shadow-float [scrollbar-width:none] *:shrink-0"
      >
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={t("photoAlbum.actions.cancelSelect")}
          disabled={disabled}
          onClick={onCancel}
        >
          <X className="size-4" />
        </Button>
        <Line />
        <span className="px-2 font-medium whitespace-nowrap" role="status">
          {selectionLabel}
        </span>
        <Line />
        {children}
      </div>
    </div>
  );
}
