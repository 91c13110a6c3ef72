import type { ComponentProps, ReactNode } from "react";
import { cn } from "./class-names.ts";
import { IconTooltip } from "./icon-tooltip.tsx";

type SidebarNavButtonProps = ComponentProps<"button"> & {
  icon: ReactNode;
  label: string;
  /** Collapsed, only the icon is left, and the label is its tooltip. */
  expanded?: boolean | undefined;
  /** The place that is open now. */
  active?: boolean | undefined;
  /** Belongs to the place that is open now. */
  highlighted?: boolean | undefined;
  trailing?: ReactNode;
};

/** One row of a sidebar that leads somewhere. The one that is open is a slip of the same paper as its page. */
export function SidebarNavButton({
  icon,
  label,
  expanded = true,
  active = false,
  highlighted = false,
  trailing,
  className,
  ...props
}: SidebarNavButtonProps) {
  return (
    // Also with its words, or the button would be another one when they go, and the focus lost.
    <IconTooltip label={label}>
      <button
        type="button"
        aria-label={label}
        data-row-stop=""
        aria-current={active ? "page" : undefined}
        data-tooltip-disabled={expanded || undefined}
        className={cn(
          "group/nav flex shrink-0 cursor-pointer items-center rounded-control text-small transition-colors select-none",
          // The paper of the open place would cover the focus ring of its neighbour.
          "focus-visible:relative focus-visible:z-1",
          expanded
            ? "h-9 w-full gap-2.5 px-3 text-left [&>svg:first-child]:size-4"
            : "mx-auto size-10 justify-center [&>svg:first-child]:size-5",
          "[&>svg:first-child]:shrink-0",
          active || highlighted
            ? "font-medium text-primary"
            : "text-secondary hover:bg-track hover:text-primary [&>svg:first-child]:text-rest",
          active ? "bg-selected shadow-sheet" : highlighted && "bg-fill-active",
          className,
        )}
        {...props}
      >
        {icon}
        {expanded && (
          <>
            <span className="min-w-0 flex-1 truncate">{label}</span>
            {trailing}
          </>
        )}
      </button>
    </IconTooltip>
  );
}
