import { PanelRight } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";

type ContextChatToggleButtonProps = { open: boolean; onToggle: () => void; className?: string };

/** Opens and closes the chat beside the page. */
export function ContextChatToggleButton({ open, onToggle, className }: ContextChatToggleButtonProps) {
  const { t } = useTranslation("content");
  return (
    <IconTooltipButton
      label={t(open ? "contextLibrary.chat.close" : "contextLibrary.chat.open")}
      aria-pressed={open}
      data-titlebar-control=""
      className={cn(
        "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest transition-colors hover:bg-fill-hover hover:text-primary",
        open && "bg-fill text-primary",
        className,
      )}
      // What is marked on the page stays marked.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onToggle}
    >
      <PanelRight className="size-4 rtl:-scale-x-100" strokeWidth={1.75} aria-hidden />
    </IconTooltipButton>
  );
}
