import { useLayoutEffect, useRef, useState } from "react";

/** Whether a scroll region holds more than it shows, and whether something of it lies above its upper edge. */
export function useRailScrollOverflow(enabled: boolean) {
  const ref = useRef<HTMLDivElement>(null);
  const [scrollRegionOverflowing, setOverflowing] = useState(false);
  const [scrollRegionScrolled, setScrolled] = useState(false);
  useLayoutEffect(() => {
    const region = ref.current;
    if (!enabled || !region) return;
    const measure = () => {
      const isOverflowing = region.scrollHeight > region.clientHeight;
      setOverflowing(isOverflowing);
      setScrolled(isOverflowing && region.scrollTop > 0);
    };
    region.addEventListener("scroll", measure, { passive: true });
    const ends = [() => region.removeEventListener("scroll", measure)];
    if (typeof ResizeObserver === "undefined") {
      measure();
      window.addEventListener("resize", measure);
      ends.push(() => window.removeEventListener("resize", measure));
    } else {
      // The region keeps its size while its content grows, so the children are watched, too. Whatever is watched anew is
      // measured with the next frame; at once, the browser would have to lay out a page that is still being built.
      const sizes = new ResizeObserver(measure);
      const watch = () => {
        sizes.disconnect();
        for (const element of [region, ...region.children]) sizes.observe(element);
      };
      const children = new MutationObserver(watch);
      watch();
      children.observe(region, { childList: true });
      ends.push(
        () => sizes.disconnect(),
        () => children.disconnect(),
      );
    }
    return () => {
      for (const end of ends) end();
      setOverflowing(false);
      setScrolled(false);
    };
  }, [enabled]);
  return { ref, scrollRegionOverflowing, scrollRegionScrolled };
}
