import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

const MOST_PX = 24;

/** How far the ends of a scrolled text fade: only where something is hidden, and no further than that. */
export const thinkingFadeSizes = (box: Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">) => ({
  top: Math.min(MOST_PX, Math.max(0, box.scrollTop)),
  bottom: Math.min(MOST_PX, Math.max(0, box.scrollHeight - box.clientHeight - box.scrollTop)),
});

function fade(box: HTMLElement, active: boolean): void {
  const { top, bottom } = active ? thinkingFadeSizes(box) : { top: 0, bottom: 0 };
  const [start, end] = [Math.round(top), Math.round(bottom)];
  box.dataset["fadeTop"] = String(start);
  box.dataset["fadeBottom"] = String(end);
  box.style.maskImage =
    start || end
      ? `linear-gradient(to bottom, transparent, black ${start}px, black calc(100% - ${end}px), transparent)`
      : "";
}

/** Lets a scrolling text fade out at the ends behind which it goes on. */
export function useScrollEdgeFade<E extends HTMLElement>(
  active = true,
  viewportRef?: RefObject<E | null>,
): RefObject<E | null> {
  const own = useRef<E>(null);
  const viewport = viewportRef ?? own;
  useLayoutEffect(() => {
    if (viewport.current) fade(viewport.current, active);
  });
  useEffect(() => {
    const box = viewport.current;
    if (!active || !box) return undefined;
    const measure = () => fade(box, true);
    const sizes = typeof ResizeObserver === "undefined" ? undefined : new ResizeObserver(measure);
    sizes?.observe(box);
    if (box.firstElementChild) sizes?.observe(box.firstElementChild);
    box.addEventListener("scroll", measure, { passive: true });
    return () => {
      sizes?.disconnect();
      box.removeEventListener("scroll", measure);
    };
  }, [active, viewport]);
  return viewport;
}
