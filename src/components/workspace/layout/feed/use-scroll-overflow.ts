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
    measure();
    region.addEventListener("scroll", measure, { passive: true });
    const ends = [() => region.removeEventListener("scroll", measure)];
    if (typeof ResizeObserver === "undefined") {
      window.addEventListener("resize", measure);
      ends.push(() => window.removeEventListener("resize", measure));
    } else {
      // The region keeps its size while its content grows, so the children are watched, too.
      const sizes = new ResizeObserver(measure);
      const watched = new Set<Element>();
      const watch = () => {
        const now = new Set<Element>([region, ...region.children]);
        for (const element of watched) if (!now.has(element)) sizes.unobserve(element);
        for (const element of now) if (!watched.has(element)) sizes.observe(element);
        watched.clear();
        for (const element of now) watched.add(element);
        measure();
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
