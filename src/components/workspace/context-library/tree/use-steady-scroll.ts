import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import type { VirtualizerHandle } from "virtua";
import { ROW_HEIGHT } from "./node-row.tsx";

type Keyed = { key: string };
type Seen = { at: number; keys: string[]; offset: number };

/**
 * Keeps what is in view in its place when rows above it come or go: nothing moves under the pointer. Answers what has to
 * hear of each scroll.
 */
export function useSteadyScroll(list: RefObject<VirtualizerHandle | null>, rows: readonly Keyed[]): () => void {
  const seen = useRef<Seen>(null);
  const look = () => {
    const handle = list.current;
    if (!handle) return;
    const at = handle.findItemIndex(handle.scrollOffset);
    const end = handle.findItemIndex(handle.scrollOffset + handle.viewportSize);
    const offset = handle.scrollOffset - handle.getItemOffset(at);
    seen.current = { at, keys: rows.slice(at, end + 1).map(({ key }) => key), offset };
  };
  const keepInPlace = useEffectEvent((now: readonly Keyed[]) => {
    const [handle, before] = [list.current, seen.current];
    if (handle && before && handle.scrollOffset > 0 && now[before.at]?.key !== before.keys[0]) {
      // The first of those in view that are still there.
      const known = new Set(before.keys);
      const at = now.findIndex(({ key }) => known.has(key));
      const place = at < 0 ? 0 : before.keys.indexOf(now[at]!.key);
      if (at >= 0) handle.scrollTo(handle.getItemOffset(at) + before.offset - place * ROW_HEIGHT);
    }
    look();
  });
  useLayoutEffect(() => keepInPlace(rows), [rows]);
  return look;
}
