import { ChevronRight } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";

/** The place of a step's icon. What unfolds shows its arrow there, once it matters. */
export const StepIcon = ({
  children,
  expandable = false,
  expanded = false,
  nested = false,
}: {
  children: ReactNode;
  expandable?: boolean | undefined;
  expanded?: boolean | undefined;
  nested?: boolean | undefined;
}) => (
  <span
    aria-hidden
    data-tool-disclosure-slot={expandable || undefined}
    className={cn("relative grid shrink-0 place-items-center text-rest", nested ? "size-3.5" : "size-4")}
  >
    <span
      className={cn(
        "grid transition-opacity",
        expandable && "group-hover/step:opacity-0 group-focus-visible/step:opacity-0",
        expanded && "opacity-0",
      )}
    >
      {children}
    </span>
    {expandable && (
      <ChevronRight
        className={cn(
          "absolute size-full opacity-0 transition",
          "group-hover/step:opacity-100 group-focus-visible/step:opacity-100",
          expanded && "rotate-90 opacity-100",
        )}
      />
    )}
  </span>
);

type StepRowProps = Omit<ComponentProps<"button">, "ref" | "onToggle"> & {
  /** Absent when there is nothing to unfold. */
  expanded?: boolean | undefined;
  onToggle?: ((next: boolean) => void) | undefined;
  failed?: boolean | undefined;
  controls?: string | undefined;
};

/** One line of what an agent did. */
export function StepRow({ expanded, onToggle, failed, controls, className, children, ...props }: StepRowProps) {
  const looks = cn(
    "group/step flex h-7 w-full min-w-0 items-center gap-2.5 text-left text-footnote text-secondary",
    failed && "text-error [&_svg]:text-error",
    className,
  );
  if (!onToggle) return <div className={looks}>{children}</div>;
  return (
    <button
      type="button"
      aria-expanded={expanded}
      aria-controls={expanded ? controls : undefined}
      className={cn(looks, "rounded-chip transition-colors hover:text-primary", failed && "hover:text-error")}
      onClick={() => onToggle(!expanded)}
      {...props}
    >
      {children}
    </button>
  );
}
