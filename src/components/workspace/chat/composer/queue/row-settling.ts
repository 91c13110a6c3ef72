import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
const WORTH_MOVING_PX = 0.5;

const rowsOf = (list: Element | null) => [...(list?.querySelectorAll("[data-waiting-row]") ?? [])];

/** Remembers where the rows stand. The result lets each slide from there to its new place. */
export function settleRows(list: Element | null): () => void {
  const before = new Map(rowsOf(list).map((row) => [row, row.getBoundingClientRect().top]));
  return () => {
    if (prefersReducedMotion()) return;
    for (const [row, top] of before) {
      const moved = top - row.getBoundingClientRect().top;
      if (!row.isConnected || Math.abs(moved) <= WORTH_MOVING_PX) continue;
      row.animate([{ transform: `translateY(${moved}px)` }, { transform: "none" }], {
        duration: 150,
        easing: "cubic-bezier(0.2, 0, 0, 1)",
      });
    }
  };
}

/** The place in the list that a pointer at this height means. */
export function placeAt(list: Element | null, y: number): number {
  const rows = rowsOf(list);
  const before = rows.filter((row) => {
    const { top, height } = row.getBoundingClientRect();
    return y > top + height;
  }).length;
  return Math.min(before, rows.length - 1);
}
