import { useEffect, useEffectEvent } from "react";
import type { KindInputs } from "./kind-inputs.ts";

const SETTLED_MS = 250;
/** By these, readers show that they have gone on by themselves. */
const HANDS = ["wheel", "pointerdown", "keydown", "touchmove"] as const;

/**
 * Brings the reader back to where they were, as soon as there is enough to scroll, and tells where they stand once they
 * have stopped. The content is the element inside the scroller that grows.
 */
export function useReadingPosition(
  { initialReadingPosition = 0, onReadingPositionChange, startPage }: KindInputs,
  view: HTMLElement | null,
  content: HTMLElement | null,
): void {
  const tell = useEffectEvent((position: number) => onReadingPositionChange?.(position));
  // Whoever is led to a page doesn't want to be where they were before.
  const first = useEffectEvent(() => (startPage === undefined ? initialReadingPosition : 0));
  useEffect(() => {
    if (!view || !content) return undefined;
    let sought = first();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const restore = () => {
      if (sought <= 0 || view.clientHeight === 0) return;
      view.scrollTop = sought;
      if (view.scrollTop >= sought - 1) sought = 0;
    };
    const letGo = () => (sought = 0);
    const onScroll = () => {
      clearTimeout(timer);
      // A view that is hidden stands at its beginning, which nobody has chosen.
      if (sought > 0 || view.clientHeight === 0) return;
      timer = setTimeout(() => tell(Math.round(view.scrollTop)), SETTLED_MS);
    };
    const grown = new ResizeObserver(restore);
    grown.observe(view);
    grown.observe(content);
    view.addEventListener("scroll", onScroll, { passive: true });
    for (const hand of HANDS) view.addEventListener(hand, letGo, { passive: true });
    return () => {
      clearTimeout(timer);
      grown.disconnect();
      view.removeEventListener("scroll", onScroll);
      for (const hand of HANDS) view.removeEventListener(hand, letGo);
    };
  }, [view, content]);
}
