import type { Bounds, Size, WindowOptions } from "#platform/shell.ts";

/** The window behind the page; the same values as the canvas of the interface, so that no edge shows while it loads. */
const CANVAS = { light: "#f2f1ed", dark: "#0d1215" };
const SYMBOLS = { light: "#1a2225", dark: "#eeede8" };
const TITLE_BAR_HEIGHT = 40;

const LEAST_WORKSPACE = { width: 1024, height: 700 };
export const USUAL_WORKSPACE = { width: 1550, height: 900 };

export const windowBackground = (dark: boolean): string => CANVAS[dark ? "dark" : "light"];

export const titleBarOverlay = (dark: boolean) => ({
  color: windowBackground(dark),
  symbolColor: SYMBOLS[dark ? "dark" : "light"],
  height: TITLE_BAR_HEIGHT,
});

export const leastWorkspaceIn = (workArea: Size): Size => ({
  width: Math.min(LEAST_WORKSPACE.width, workArea.width),
  height: Math.min(LEAST_WORKSPACE.height, workArea.height),
});

/** How the workspace window of Windows stands on its display, with the place that it had last. */
export function windowsWorkspaceOptions(workArea: Bounds, dark: boolean, saved?: Bounds) {
  const width = Math.min(Math.max(saved?.width ?? USUAL_WORKSPACE.width, LEAST_WORKSPACE.width), workArea.width);
  const height = Math.min(Math.max(saved?.height ?? USUAL_WORKSPACE.height, LEAST_WORKSPACE.height), workArea.height);
  const x = saved?.x ?? workArea.x + Math.round((workArea.width - width) / 2);
  const y = saved?.y ?? workArea.y + Math.round((workArea.height - height) / 2);
  return {
    bounds: {
      width,
      height,
      x: Math.max(workArea.x, Math.min(x, workArea.x + workArea.width - width)),
      y: Math.max(workArea.y, Math.min(y, workArea.y + workArea.height - height)),
    },
    leastSize: leastWorkspaceIn(workArea),
    frame: true,
    transparent: false,
    shadow: true,
    resizable: true,
    maximizable: true,
    titleBar: "hidden",
    titleBarOverlay: titleBarOverlay(dark),
    background: windowBackground(dark),
  } satisfies Partial<WindowOptions>;
}
