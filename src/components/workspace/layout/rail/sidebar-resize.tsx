import type { KeyboardEvent } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { type ResizableWidth, useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useViewportWidth } from "#src/hooks/use-viewport-width.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const RAIL_MIN_WIDTH = 240;
/** What the page beside the rail always keeps. */
const MAIN_MIN_WIDTH = 560;
const KEY_STEP = 8;

/** The width that both sidebars of the workspace share. `ref` belongs on the element around them. */
export function useWorkspaceSidebarResize(defaultWidth = 300) {
  const maxWidth = Math.max(RAIL_MIN_WIDTH, useViewportWidth() - MAIN_MIN_WIDTH);
  const resize = useResizableWidth<HTMLDivElement>({
    storageKey: STORAGE_KEYS.workspaceRailWidth,
    defaultWidth,
    minWidth: RAIL_MIN_WIDTH,
    maxWidth,
    side: "left",
    cssVar: "--rail-width",
  });
  return { ...resize, minWidth: RAIL_MIN_WIDTH, maxWidth };
}

export type SidebarResize = ResizableWidth & { minWidth: number; maxWidth: number };

/** The strip on the rail's edge that changes its width, with the pointer or by key. */
export function WorkspaceSidebarResizeHandle({ resize }: { resize: SidebarResize }) {
  const { t } = useTranslation();
  const { width, minWidth, maxWidth, isDragging, onPointerDown, setWidth } = resize;
  const onKeyDown = (event: KeyboardEvent) => {
    const widths: Record<string, number> = {
      ArrowLeft: width - KEY_STEP,
      ArrowRight: width + KEY_STEP,
      Home: minWidth,
      End: maxWidth,
    };
    const next = widths[event.key];
    if (next === undefined) return;
    event.preventDefault();
    setWidth(next);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a separator that moves is a control
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={t("rail.resize")}
      aria-valuemin={minWidth}
      aria-valuemax={maxWidth}
      aria-valuenow={width}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      data-titlebar-control=""
      className="group absolute inset-y-0 -right-1 z-101 w-2 cursor-col-resize touch-none rounded-full before:absolute before:inset-y-0 before:-inset-x-1"
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
    >
      <span
        aria-hidden
        className={cn(
          "absolute inset-y-2 left-1/2 w-px -translate-x-1/2 transition-colors",
          isDragging ? "bg-rest" : "group-hover:bg-line-strong",
        )}
      />
    </div>
  );
}
