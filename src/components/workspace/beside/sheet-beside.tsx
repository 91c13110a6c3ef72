import { type ReactNode, useLayoutEffect } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { ResizeHandle } from "#src/components/ui/resize-handle.tsx";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useTranslation } from "#src/i18n/chat.ts";

export const SHEET_MIN = 320;

type SheetBesideProps = {
  /** What stands on it, for who can't see it. */
  label: string;
  /** Where its width outlives the page. */
  storageKey: string;
  defaultWidth?: number;
  /** What the page leaves for it. */
  most: number;
  /** It lies over the page, where there isn't room for both. */
  isCovering?: boolean;
  children: ReactNode;
} & Partial<Record<`data-${string}`, string>>;

/** A sheet with a width of its own, beside that of the page. Drawing it wider or narrower draws neither of them anew. */
export function SheetBeside(props: SheetBesideProps) {
  const { label, storageKey, defaultWidth = 420, most, isCovering = false, children, ...marks } = props;
  const { t } = useTranslation("chat");
  const maxWidth = Math.max(most, SHEET_MIN);
  const { panelRef, ...resize } = useResizableWidth<HTMLElement>({
    storageKey,
    defaultWidth,
    minWidth: SHEET_MIN,
    maxWidth,
    side: "right",
    cssVar: "--beside-width",
  });
  useFocusReturn(panelRef);
  // What lies below can't have the focus.
  useLayoutEffect(() => {
    if (isCovering && !panelRef.current?.contains(document.activeElement)) panelRef.current?.focus();
  }, [isCovering, panelRef]);
  return (
    <aside
      {...marks}
      ref={panelRef}
      tabIndex={-1}
      aria-label={label}
      className={cn(
        "flex py-2 pr-2 outline-none",
        isCovering ? "absolute inset-0 z-110 bg-canvas pl-2" : "relative w-[calc(var(--beside-width)+8px)] shrink-0",
      )}
    >
      {!isCovering && (
        <ResizeHandle side="right" label={t("beside.resize")} minWidth={SHEET_MIN} maxWidth={maxWidth} {...resize} />
      )}
      <div className="motion-fade flex min-w-0 flex-1 flex-col overflow-hidden rounded-card bg-surface shadow-sheet">
        {children}
      </div>
    </aside>
  );
}
