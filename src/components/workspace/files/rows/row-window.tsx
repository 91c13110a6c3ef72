import { type ReactNode, type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useSteadyAction } from "#src/hooks/use-steady.ts";
import { ROW_HEIGHT, RowPlaces } from "./row-places.ts";
import type { TreeRow } from "./rows.ts";

/** So far beyond both ends of the view rows are drawn. */
const AHEAD = 200;
/** What is drawn follows the view in such steps. */
const STEP = 2 * ROW_HEIGHT;
/** The last rows in view fade out. */
const FADE = 24;

export type TreeWindowHandle = {
  /** Scrolls as little as it takes to have the row in view. */
  reveal: (index: number) => void;
};

type TreeWindowProps = {
  ref: Ref<TreeWindowHandle>;
  rows: readonly TreeRow[];
  /** A row that stays drawn wherever the view is, or -1. */
  kept: number;
  draw: (row: TreeRow, index: number, top: number) => ReactNode;
};

/**
 * Draws the rows in view, and scrolls with the element around it. What is in view keeps its place when rows above it come
 * or go: nothing moves under the pointer.
 */
export function TreeWindow({ ref, rows, kept, draw }: TreeWindowProps) {
  const whole = useRef<HTMLDivElement>(null);
  const places = useMemo(() => new RowPlaces(rows), [rows]);
  const [view, setView] = useState({ top: 0, height: 0 });
  /** What was in view last, with its distance from the upper edge. */
  const seen = useRef({ top: 0, height: 0, first: 0, rows: new Map<string, number>() });

  const remember = (top: number, height: number) => {
    const [first, last] = [places.indexAt(top), places.indexAt(top + height)];
    const inView = rows.slice(first, last + 1).map(({ key }, at) => [key, places.topOf(first + at) - top] as const);
    seen.current = { top, height, first, rows: new Map(inView) };
  };
  const look = useSteadyAction((isScrolling: boolean) => {
    const area = whole.current?.parentElement;
    if (!area) return;
    const [top, height] = [area.scrollTop, area.clientHeight];
    remember(top, height);
    const way = Math.abs(top - view.top);
    if (way < STEP && height === view.height) return;
    const follow = () => setView({ top, height });
    // After a leap nothing would be there until the next frame.
    if (isScrolling && way >= AHEAD) flushSync(follow);
    else follow();
  });
  const scrollTo = (top: number) => {
    whole.current?.parentElement?.scrollTo({ top, behavior: "instant" });
    look(false);
  };

  useLayoutEffect(() => {
    const area = whole.current?.parentElement;
    if (!area) return;
    look(false);
    const onScroll = () => look(true);
    const sizes = new ResizeObserver(() => look(false));
    sizes.observe(area);
    area.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      area.removeEventListener("scroll", onScroll);
    };
  }, [look]);

  const keepInPlace = useSteadyAction(() => {
    const { top, height, first, rows: before } = seen.current;
    if (top > 0 && rows[first]?.key !== before.keys().next().value) {
      // The first of those in view that are still there.
      const at = rows.findIndex(({ key }) => before.has(key));
      if (at >= 0) return scrollTo(places.topOf(at) - before.get(rows[at]!.key)!);
    }
    remember(top, height);
  });
  useLayoutEffect(keepInPlace, [rows, keepInPlace]);

  useImperativeHandle(ref, () => ({
    reveal(index) {
      const { top, height } = seen.current;
      const [begin, end] = [places.topOf(index), places.topOf(index) + ROW_HEIGHT + FADE];
      if (begin < top) scrollTo(begin);
      else if (end > top + height) scrollTo(end - height);
    },
  }));

  const height = places.topOf(rows.length);
  const top = Math.min(view.top, Math.max(0, height - view.height));
  const [from, to] = [places.indexAt(top - AHEAD), places.indexAt(top + view.height + AHEAD)];
  const drawn: ReactNode[] = [];
  const add = (index: number) => rows[index] && drawn.push(draw(rows[index], index, places.topOf(index)));
  for (let index = from; index <= to; index++) add(index);
  if (kept >= 0 && (kept < from || kept > to)) add(kept);
  return (
    <div ref={whole} className="relative [overflow-anchor:none]" style={{ height }}>
      {drawn}
    </div>
  );
}
