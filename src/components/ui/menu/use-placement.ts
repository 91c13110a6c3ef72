import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import { placeMenu, type Placement, VIEWPORT_MARGIN } from "./place.ts";

export type PlacementOptions = {
  /** The trigger, or a place in the window. */
  anchor: () => Element | DOMRect | null;
  placement: Placement;
  sideOffset: number;
  autoFlip: boolean;
  matchTriggerWidth?: boolean;
  /** What the panel is positioned in; none means the window. */
  container: HTMLElement | null;
  /** Whether the panel also follows a trigger that moves by itself. */
  trackAnchor?: boolean;
};

function putBeside(panel: HTMLElement, anchor: Element | DOMRect, options: PlacementOptions): void {
  const { container, matchTriggerWidth = false } = options;
  const trigger = anchor instanceof Element ? anchor.getBoundingClientRect() : anchor;
  const frame = container?.getBoundingClientRect() ?? { left: 0, top: 0, width: 0, height: 0 };
  const scaleX = container?.offsetWidth ? frame.width / container.offsetWidth : 1;
  const scaleY = container?.offsetHeight ? frame.height / container.offsetHeight : 1;
  if (matchTriggerWidth) {
    panel.style.width = `${Math.min(trigger.width, innerWidth - 2 * VIEWPORT_MARGIN) / scaleX}px`;
  }
  const { left, top, side } = placeMenu({
    ...options,
    trigger,
    menu: { width: panel.offsetWidth * scaleX, height: panel.offsetHeight * scaleY },
    window: { width: innerWidth, height: innerHeight },
  });
  panel.style.left = `${(left - frame.left) / scaleX}px`;
  panel.style.top = `${(top - frame.top) / scaleY}px`;
  panel.dataset["side"] = side;
}

/** Keeps a drawn panel beside its trigger. It writes the place straight to the element: scrolling renders nothing. */
export function usePlacement(panel: RefObject<HTMLElement | null>, drawn: boolean, options: PlacementOptions): void {
  const { trackAnchor = false } = options;
  const parts = useEffectEvent(() => ({ element: panel.current, anchor: options.anchor() }));
  const place = useEffectEvent(() => {
    const { element, anchor } = parts();
    if (element && anchor) putBeside(element, anchor, options);
  });
  useLayoutEffect(() => {
    if (!drawn) return;
    const again = () => place();
    again();
    const sizes = new ResizeObserver(again);
    for (const part of Object.values(parts())) if (part instanceof Element) sizes.observe(part);
    document.addEventListener("scroll", again, true);
    window.addEventListener("resize", again);
    let frame = 0;
    const eachFrame = () => {
      again();
      frame = requestAnimationFrame(eachFrame);
    };
    if (trackAnchor) frame = requestAnimationFrame(eachFrame);
    return () => {
      sizes.disconnect();
      document.removeEventListener("scroll", again, true);
      window.removeEventListener("resize", again);
      cancelAnimationFrame(frame);
    };
  }, [drawn, trackAnchor]);
}
