import { type PointerEvent, type RefObject, useRef } from "react";

/** How far, as a share of its size, or how fast in px per ms a panel is pulled until it goes. */
const FAR_ENOUGH = 0.25;
const FAST_ENOUGH = 0.4;
/** A finger has moved so many px before it is clear that it pulls the panel, and so many before it can throw it away. */
const SLACK = 10;
const LEAST_THROW = 40;

const ways = { top: [0, -1], bottom: [0, 1], left: [-1, 0], right: [1, 0] } as const;
/** What fingers move or select themselves. */
const OWN_TOUCH = "input, textarea, select, [contenteditable], [role=slider], canvas, video, audio";

const move = (panel: HTMLElement | null, translate: string) => panel?.style.setProperty("translate", translate);

function takesTouchItself(target: EventTarget, panel: HTMLElement): boolean {
  if (!(target instanceof Element) || !panel.contains(target) || target.closest(OWN_TOUCH)) return true;
  for (let at: Element | null = target; at && at !== panel; at = at.parentElement)
    if (getComputedStyle(at).touchAction === "none") return true;
  return false;
}

/**
 * Pulls a panel back to the edge from which it came. Those from above and below have a handle for it. Those from the sides
 * are pulled by a finger on the panel itself, which still scrolls and presses what is there.
 */
export function useDragAway(panel: RefObject<HTMLElement | null>, edge: keyof typeof ways, onAway: () => void) {
  const start = useRef<{ id: number; x: number; y: number; at: number; pulls: boolean }>(null);
  const [right, down] = ways[edge];
  const anywhere = right !== 0;
  const way = ({ clientX, clientY }: PointerEvent) => {
    const { x, y } = start.current ?? { x: clientX, y: clientY };
    return { along: (clientX - x) * right + (clientY - y) * down, across: right ? clientY - y : clientX - x };
  };
  const distance = (event: PointerEvent) => Math.max(0, way(event).along);
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      const { currentTarget, pointerId, pointerType, isPrimary, target, clientX: x, clientY: y, timeStamp: at } = event;
      // A second finger lets go what the first one pulls.
      if (start.current?.pulls) move(panel.current, "");
      start.current = null;
      if (anywhere && (pointerType !== "touch" || !isPrimary || takesTouchItself(target, currentTarget))) return;
      if (!anywhere) currentTarget.setPointerCapture(pointerId);
      start.current = { id: pointerId, x, y, at, pulls: !anywhere };
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      // After a tap, the mouse may move over the panel.
      if (start.current?.id !== event.pointerId) return;
      if (!start.current.pulls) {
        const { along, across } = way(event);
        if (Math.abs(across) > SLACK || along < -SLACK) start.current = null;
        if (!start.current || along < SLACK) return;
        start.current.pulls = true;
        event.currentTarget.setPointerCapture(event.pointerId);
      }
      const pulled = `${distance(event) * (right || down)}px`;
      move(panel.current, right ? `${pulled} 0` : `0 ${pulled}`);
    },
    onPointerUp(event: PointerEvent) {
      if (start.current?.id !== event.pointerId) return;
      const { pulls, at } = start.current;
      const pulled = distance(event);
      const speed = pulled / Math.max(1, event.timeStamp - at);
      start.current = null;
      if (!pulls || !panel.current) return;
      const least = anywhere ? LEAST_THROW : 0;
      const { offsetWidth, offsetHeight } = panel.current;
      if (pulled > (right ? offsetWidth : offsetHeight) * FAR_ENOUGH || (speed > FAST_ENOUGH && pulled > least))
        onAway();
      // What goes does so from where it was left. Its owner may keep it open, though.
      requestAnimationFrame(() => panel.current?.dataset["state"] === "open" && move(panel.current, ""));
    },
    onPointerCancel(event: PointerEvent) {
      if (start.current?.id !== event.pointerId) return;
      if (start.current.pulls) move(panel.current, "");
      start.current = null;
    },
  };
}
