import type { ShellWindow } from "#platform/shell.ts";

const FACTORS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5];
const [LEAST, MOST] = [0.5, 1.5];
/** A factor that is nearly the current one would change nothing that can be seen. */
const SAME = 0.001;

export function stepPageZoom(window: Pick<ShellWindow, "looks" | "change">, direction: "in" | "out"): void {
  const now = Math.min(MOST, Math.max(LEAST, window.looks.zoom));
  const next =
    direction === "in"
      ? (FACTORS.find((factor) => factor > now + SAME) ?? MOST)
      : (FACTORS.findLast((factor) => factor < now - SAME) ?? LEAST);
  window.change({ zoom: next });
}
