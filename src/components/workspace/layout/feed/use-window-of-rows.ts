import { type RefObject, useLayoutEffect, useState } from "react";
import { SCROLL_REGION } from "../rail/group-animation.ts";

/** Shorter lists are drawn whole. */
const WHOLE = 40;
/** Rows that are drawn beyond either edge of what is seen. */
const BEYOND = 14;
/** As soon as fewer than these are left beyond an edge, the window moves. */
const RESERVE = 4;

type Window = { from: number; to: number };
const NOTHING: Window = { from: 0, to: 0 };

/** Rows are as high as the browser's font size makes them. Their own height is told for the usual one. */
export const rootScale = (): number => (parseFloat(getComputedStyle(document.documentElement).fontSize) || 16) / 16;
/** So high are these rows together. */
export const heightOfRows = (rows: number, rowHeight: number): string => `${(rows * rowHeight) / 16}rem`;

/** The rows of a long list that are in view, all of them equally high. What isn't drawn costs nothing. */
export function useWindowOfRows(
  list: RefObject<Element | null>,
  count: number,
  rowHeight: number,
  /** Marks what scrolls. */
  scrolls: string = SCROLL_REGION,
): Window {
  const [drawn, setDrawn] = useState(NOTHING);
  const isWhole = count <= WHOLE;
  useLayoutEffect(() => {
    const region = list.current?.closest(`[${scrolls}]`);
    if (isWhole || !region) return;
    const look = () => {
      if (!list.current) return;
      const height = rowHeight * rootScale();
      const above = region.getBoundingClientRect().top - list.current.getBoundingClientRect().top;
      const seenWith = (margin: number): Window => {
        const from = Math.max(0, Math.floor(above / height) - margin);
        const to = Math.min(count, Math.ceil((above + region.clientHeight) / height) + margin);
        return from < to ? { from, to } : NOTHING;
      };
      const needed = seenWith(RESERVE);
      setDrawn((now) => {
        const isEnough = needed !== NOTHING && now.from <= needed.from && now.to >= needed.to;
        return isEnough ? now : needed === NOTHING ? NOTHING : seenWith(BEYOND);
      });
    };
    look();
    const sizes = new ResizeObserver(look);
    // Also what stands above the list moves it.
    for (const element of [region, ...region.children]) sizes.observe(element);
    region.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      region.removeEventListener("scroll", look);
    };
  }, [list, count, isWhole, rowHeight, scrolls]);
  return isWhole ? { from: 0, to: count } : drawn;
}
