import { ResizeHandle } from "#src/components/ui/resize-handle.tsx";
import { type ResizableWidth, useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useViewportWidth } from "#src/hooks/use-viewport-width.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const RAIL_MIN_WIDTH = 240;
/** What the page beside the rail always keeps. */
const MAIN_MIN_WIDTH = 560;

/** The width that both sidebars of the workspace share. `panelRef` belongs on the element around them. */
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

export function WorkspaceSidebarResizeHandle({ resize }: { resize: SidebarResize }) {
  const { t } = useTranslation();
  return <ResizeHandle side="left" label={t("rail.resize")} {...resize} />;
}
