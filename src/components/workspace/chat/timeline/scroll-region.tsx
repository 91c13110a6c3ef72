import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useScrollEdgeFade } from "./use-scroll-edge-fade.ts";

type ScrollRegionProps = { label: string; open: boolean; className?: string; children: ReactNode };

/** Something longer to read within a step. It takes no more than its share of the page. */
export function ScrollRegion({ label, open, className, children }: ScrollRegionProps) {
  const viewport = useScrollEdgeFade<HTMLDivElement>(open);
  return (
    <div
      ref={viewport}
      role="region"
      aria-label={label}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who scrolls by keyboard has to get there first
      tabIndex={0}
      data-tool-detail-scroll
      className={cn("max-h-(--fold-detail-max-height) overflow-y-auto rounded-control", className)}
    >
      {children}
    </div>
  );
}
