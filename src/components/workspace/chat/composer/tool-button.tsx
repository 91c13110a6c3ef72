import type { ComponentProps, ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";

type ToolButtonProps = ComponentProps<typeof IconTooltipButton> & { label: string; children: ReactNode };

/** An icon in the bar below the text. */
export const ToolButton = ({ className, ...props }: ToolButtonProps) => (
  <IconTooltipButton
    className={cn(
      "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary transition-colors hover:bg-fill hover:text-primary disabled:cursor-default disabled:opacity-50 [&>svg]:size-4.5 [&>svg]:stroke-[1.75]",
      className,
    )}
    {...props}
  />
);
