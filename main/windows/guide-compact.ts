import { centredIn, displayOf } from "#platform/displays.ts";
import type { Bounds, Display, ShellWindow, Size } from "#platform/shell.ts";
import { CARD } from "../onboarding/card.ts";

export type CompactRestore = {
  bounds: Bounds;
  maximized: boolean;
  leastSize: Size;
  resizable: boolean;
  maximizable: boolean;
};

/** Makes the window a fixed card while the guide lies over the workspace. Answers what brings it back. */
export function compactForGuide(window: ShellWindow, displays: readonly Display[]): CompactRestore {
  const { leastSize, resizable, maximizable } = window.looks;
  const maximized = window.state.mode === "maximized";
  const restore = { bounds: window.state.normalBounds, maximized, leastSize, resizable, maximizable };
  if (maximized) window.setMode("normal");
  const { workArea } = displayOf(displays, window.state.bounds);
  const size = { width: Math.min(CARD.width, workArea.width), height: Math.min(CARD.height, workArea.height) };
  window.change({ leastSize: size, resizable: false, maximizable: false });
  window.setBounds(centredIn(workArea, size));
  return restore;
}

export function restoreFromGuide(window: ShellWindow, restore: CompactRestore): void {
  const { bounds, maximized, ...looks } = restore;
  window.change(looks);
  window.setBounds(bounds);
  if (maximized) window.setMode("maximized");
}
