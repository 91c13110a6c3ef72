import { useCallback, useEffect, useRef } from "react";
import { cssTime } from "#src/utils/css-time.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";

export type PrepareLayoutAnimation = (opening: boolean, anchor?: Element | null) => void;

/** Marks the region in which the conversations scroll. */
export const SCROLL_REGION = "data-conversation-list-scroll";
export const CONVERSATION_GROUP = "data-rail-conversation-group";

/** What stands below the group that opens or closes, and so moves. */
function followers(nav: Element, region: Element, anchor?: Element | null): Element[] {
  const rows = [...(anchor?.parentElement?.children ?? [])];
  return [
    ...(anchor && nav.contains(anchor) ? rows.slice(rows.indexOf(anchor) + 1) : []),
    ...region.querySelectorAll(`[${CONVERSATION_GROUP}]`),
  ];
}

/** Lets what stands below a group slide to its new place, while the group itself changes its height at once. */
export function useRailMoreLayoutAnimation() {
  const nav = useRef<HTMLElement>(null);
  const frame = useRef(0);
  const running = useRef<Animation[]>([]);
  const stop = useCallback(() => {
    cancelAnimationFrame(frame.current);
    for (const animation of running.current) animation.cancel();
    running.current = [];
  }, []);
  useEffect(() => stop, [stop]);

  const prepareLayoutAnimation: PrepareLayoutAnimation = useCallback(
    (opening, anchor) => {
      const region = nav.current?.closest(`[${SCROLL_REGION}]`);
      if (!nav.current || !region) return;
      const before = followers(nav.current, region, anchor).map((element) => ({ element, top: topOf(element) }));
      if (!before.length) return;
      stop();
      if (prefersReducedMotion()) return;
      const style = getComputedStyle(region);
      // What leaves is in nobody's way, so closing is the quicker one.
      const duration = cssTime(style.getPropertyValue(opening ? "--motion-expand" : "--motion-small"));
      const easing = style.getPropertyValue("--motion-ease-expand");
      frame.current = requestAnimationFrame(() => {
        const moved = before
          .filter(({ element }) => element.isConnected && typeof element.animate === "function")
          .map(({ element, top }) => ({ element, delta: top - topOf(element) }))
          .filter(({ delta }) => Math.abs(delta) >= 0.5);
        running.current = moved.map(({ element, delta }) =>
          element.animate([{ transform: `translateY(${delta}px)` }, { transform: "none" }], { duration, easing }),
        );
      });
    },
    [stop],
  );
  return { nav, prepareLayoutAnimation };
}

const topOf = (element: Element) => element.getBoundingClientRect().top;
