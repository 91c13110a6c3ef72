import { type ReactNode, useLayoutEffect } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { ResizeHandle } from "#src/components/ui/resize-handle.tsx";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useViewportWidth } from "#src/hooks/use-viewport-width.ts";

export const SHEET_MIN = 320;

/** Each kind of neighbour keeps a width of its own. */
export type SheetWidth = { storageKey: string; cssVar: `--${string}`; atFirst?: number };

type SheetBesideProps = {
  label: string;
  resizeLabel: string;
  width: SheetWidth;
  /** What it holds needs more room than others. */
  least?: number;
  most?: number;
  /** Of the window's width. */
  mostFraction?: number;
  /** There isn't room for both, so it lies over its neighbour. */
  isCovering?: boolean;
  /** Its neighbour is hidden, and it has all the room. */
  isAlone?: boolean;
  testId?: string | undefined;
  children: ReactNode;
};

/** A sheet of its own beside the page that it belongs to. The user draws it wider or narrower at the gap. */
export function SheetBeside({
  label,
  resizeLabel,
  width: { storageKey, cssVar, atFirst = 420 },
  least = SHEET_MIN,
  most = Infinity,
  mostFraction = 1,
  isCovering = false,
  isAlone = false,
  testId,
  children,
}: SheetBesideProps) {
  const maxWidth = Math.max(Math.min(most, useViewportWidth() * mostFraction), least);
  const { panelRef, ...resize } = useResizableWidth<HTMLElement>({
    storageKey,
    defaultWidth: atFirst,
    minWidth: least,
    maxWidth,
    side: "right",
    cssVar,
  });
  const isBeside = !isCovering && !isAlone;
  useFocusReturn(panelRef);
  // What lies below can't have the focus.
  useLayoutEffect(() => {
    if (isCovering && !panelRef.current?.contains(document.activeElement)) panelRef.current?.focus();
  }, [isCovering, panelRef]);
  return (
    <aside
      ref={panelRef}
      data-right-workspace=""
      data-testid={testId}
      tabIndex={-1}
      aria-label={label}
      className={cn(
        "flex py-2 pr-2 outline-none",
        isBeside && "relative shrink-0",
        isCovering && "absolute inset-0 z-110 bg-canvas pl-2",
        isAlone && "min-w-0 flex-1 pl-2",
      )}
      style={isBeside ? { width: `calc(var(${cssVar}) + 8px)` } : undefined}
    >
      {isBeside && <ResizeHandle side="right" label={resizeLabel} minWidth={least} maxWidth={maxWidth} {...resize} />}
      <div className="motion-fade flex min-w-0 flex-1 flex-col overflow-hidden rounded-card bg-surface shadow-sheet">
        {children}
      </div>
    </aside>
  );
}
