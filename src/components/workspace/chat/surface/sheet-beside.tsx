import { type ReactNode, useLayoutEffect } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { ResizeHandle } from "#src/components/ui/resize-handle.tsx";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** What a chat needs to be read and written in. */
export const CHAT_MIN = 360;
export const SHEET_MIN = 320;
/** Around and between both. */
export const GAPS = 24;

type SheetBesideProps = { most: number; isCovering: boolean; children: ReactNode };

/** Lies beside the chat, and over it where there isn't room for both. */
export function SheetBeside({ most, isCovering, children }: SheetBesideProps) {
  const { t } = useTranslation("chat");
  const maxWidth = Math.max(most, SHEET_MIN);
  const { panelRef, ...resize } = useResizableWidth<HTMLElement>({
    storageKey: STORAGE_KEYS.rightWorkspaceWidth,
    defaultWidth: 420,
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
      ref={panelRef}
      data-right-workspace=""
      tabIndex={-1}
      aria-label={t("beside.label")}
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
