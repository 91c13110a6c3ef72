import { type PointerEvent, useRef } from "react";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";

const BEGINS_AT_PX = 4;
const FLING_MS = 100;
const FLING_LENGTH_MS = 90;

type Drag = {
  pointer: number;
  x: number;
  y: number;
  from: number;
  last: number;
  at: number;
  speed: number;
  moves: boolean;
};

/** Lets a mouse or a pen drag a view of columns, which comes to rest on a whole one. Fingers scroll by themselves. */
export function useUsagePan<Box extends HTMLElement>(columns: number) {
  const view = useRef<Box>(null);
  const drag = useRef<Drag>(undefined);
  /** While it moves, snapping would pull against it. */
  const free = (box: HTMLElement, isFree: boolean) => void box.toggleAttribute("data-dragging", isFree);

  const rest = (left: number, isSmooth: boolean) => {
    const box = view.current;
    if (!box) return;
    const width = box.clientWidth / columns;
    const target = Math.max(box.clientWidth - box.scrollWidth, Math.min(0, Math.round(left / width) * width));
    if (!isSmooth || Math.abs(target - box.scrollLeft) < 1) {
      box.scrollLeft = target;
      free(box, false);
      return;
    }
    free(box, true);
    box.addEventListener("scrollend", () => drag.current ?? free(box, false), { once: true });
    box.scrollTo({ left: target, behavior: "smooth" });
  };

  const end = ({ pointerId, timeStamp }: PointerEvent<HTMLElement>) => {
    const ended = drag.current;
    const box = view.current;
    if (!box || ended?.pointer !== pointerId) return;
    drag.current = undefined;
    const isStill = prefersReducedMotion();
    const speed = timeStamp - ended.at < FLING_MS && !isStill ? ended.speed : 0;
    const fling = Math.max(-box.clientWidth / 2, Math.min(box.clientWidth / 2, speed * FLING_LENGTH_MS));
    if (ended.moves) rest(box.scrollLeft - fling, !isStill);
  };

  return {
    view,
    /** Goes on by so many columns; to the left there are the older ones. */
    by: (steps: number, isSmooth: boolean) => {
      const box = view.current;
      if (box) rest(box.scrollLeft + (steps * box.clientWidth) / columns, isSmooth);
    },
    handlers: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const box = view.current;
        if (!box || event.button !== 0 || !event.isPrimary || event.pointerType === "touch") return;
        const { pointerId: pointer, clientX: x, clientY: y, timeStamp: at } = event;
        drag.current = { pointer, x, y, from: box.scrollLeft, last: x, at, speed: 0, moves: false };
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        const box = view.current;
        const moved = drag.current;
        if (!box || moved?.pointer !== event.pointerId) return;
        const [across, along] = [event.clientX - moved.x, event.clientY - moved.y];
        if (!moved.moves) {
          if (Math.abs(across) < BEGINS_AT_PX || Math.abs(across) < Math.abs(along)) return;
          moved.moves = true;
          box.setPointerCapture(event.pointerId);
          free(box, true);
        }
        const passed = event.timeStamp - moved.at;
        if (passed > 0) moved.speed = (event.clientX - moved.last) / passed;
        Object.assign(moved, { last: event.clientX, at: event.timeStamp });
        box.scrollLeft = moved.from - across;
      },
      onPointerUp: end,
      onPointerCancel: end,
    },
  };
}
