import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";

/** A sheet, and which side of it is taken by something else. */
export const RailToggleIcon = ({ className, expanded }: { className?: string; expanded: boolean }) => (
  <svg viewBox="4 4 16 16" fill="none" stroke="currentColor" strokeWidth={1.3} className={className} aria-hidden>
    <rect x={6} y={6} width={12} height={12} rx={2} />
    <path
      d="M9 9v6"
      strokeLinecap="round"
      className="transition-transform duration-300 ease-out"
      style={{ transform: expanded ? undefined : "translateX(6px)" }}
    />
  </svg>
);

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
      <RailToggleIcon className="size-4 -scale-x-100" expanded={open} />
    </IconTooltipButton>
  );
}
