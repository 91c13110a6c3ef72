import { type PointerEvent, type RefObject, useRef } from "react";

/** How far, as a share of its height, or how fast in px per ms a panel is pulled until it goes. */
const FAR_ENOUGH = 0.25;
const FAST_ENOUGH = 0.4;

const move = (panel: HTMLElement | null, translate: string) => panel?.style.setProperty("translate", translate);

/** Pulls a panel away by its grab handle: 1 pulls down, -1 up. */
export function useDragAway(panel: RefObject<HTMLElement | null>, towards: 1 | -1, onAway: () => void) {
  const start = useRef<{ y: number; at: number }>(null);
  const distance = (event: PointerEvent) => Math.max(0, (event.clientY - (start.current?.y ?? 0)) * towards);
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = { y: event.clientY, at: event.timeStamp };
    },
    onPointerMove(event: PointerEvent) {
      if (start.current) move(panel.current, `0 ${distance(event) * towards}px`);
    },
    onPointerUp(event: PointerEvent) {
      if (!start.current || !panel.current) return;
      const pulled = distance(event);
      const speed = pulled / Math.max(1, event.timeStamp - start.current.at);
      start.current = null;
      if (pulled > panel.current.offsetHeight * FAR_ENOUGH || speed > FAST_ENOUGH) onAway();
      // What goes does so from where it was left. Its owner may keep it open, though.
      requestAnimationFrame(() => panel.current?.dataset["state"] === "open" && move(panel.current, ""));
    },
    onPointerCancel() {
      start.current = null;
      move(panel.current, "");
    },
  };
}
