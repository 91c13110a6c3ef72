import type { ComponentProps, ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";

type RailRowProps = Omit<ComponentProps<"button">, "children"> & {
  icon: ReactNode;
  text: string;
  /** A folded rail shows the icon alone, with the words as its tooltip. */
  expanded?: boolean;
  trailing?: ReactNode;
};

/** One quiet line above the account: something that runs, or that waits for the user. */
export function RailRow({ icon, text, expanded = true, trailing, ...props }: RailRowProps) {
  const row = (
    <button
      type="button"
      className={cn(
        "flex h-8 shrink-0 cursor-pointer items-center rounded-control text-footnote text-secondary hover:bg-track hover:text-primary [&>svg]:shrink-0 [&>svg]:text-rest",
        expanded ? "w-full gap-2 px-3 text-left [&>svg]:size-3.5" : "mx-auto w-10 justify-center [&>svg]:size-4",
      )}
      {...props}
    >
      {icon}
      {expanded && (
        <>
          <span dir="auto" className="min-w-0 flex-1 truncate text-left">
            {text}
          </span>
          {trailing}
        </>
      )}
    </button>
  );
  return expanded ? row : <IconTooltip label={text}>{row}</IconTooltip>;
}
