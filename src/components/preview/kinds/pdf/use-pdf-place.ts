import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import type { VirtualizerHandle } from "virtua";
import type { KindInputs } from "../kind-inputs.ts";

const SETTLED_MS = 250;

/**
 * Brings the reader back to the page on which they were, or to the one that was asked for. The place is the number of the
 * page from 0, with the part of it that lies above the view.
 */
export function usePdfPlace(
  { startPage, initialReadingPosition = 0, onReadingPositionChange }: KindInputs,
  list: RefObject<VirtualizerHandle | null>,
  isThere: boolean,
): () => void {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const goTo = useEffectEvent((place: number) => {
    const page = Math.floor(place);
    const offset = Math.round((place - page) * (list.current?.getItemSize(page) ?? 0));
    list.current?.scrollToIndex(page, { align: "start", offset });
  });
  const first = useEffectEvent(() => goTo(startPage ? startPage - 1 : initialReadingPosition));
  useEffect(() => {
    if (isThere) first();
    return () => clearTimeout(timer.current);
  }, [isThere]);
  const tell = () => {
    const { current: view } = list;
    // A view that is hidden stands at its beginning, which nobody has chosen.
    if (!view || view.viewportSize === 0) return;
    const page = view.findItemIndex(view.scrollOffset);
    const above = (view.scrollOffset - view.getItemOffset(page)) / (view.getItemSize(page) || 1);
    onReadingPositionChange?.(Math.round((page + Math.max(0, above)) * 1000) / 1000);
  };
  return () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(tell, SETTLED_MS);
  };
}
