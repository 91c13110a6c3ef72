import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { subscribeReducedMotion, prefersReducedMotion } from "#src/utils/reduced-motion.ts";

type Picture = {
  /** Draws what the passed milliseconds have changed, and answers after how many the next picture is due. */
  move: (passed: number) => number;
  /** Draws the same picture again: its size has changed, or nobody wants motion. */
  redraw: () => void;
};

/** After a pause the picture goes on where it stood. */
const LONGEST_STEP = 250;

/** Moves a picture for as long as someone can see it and wants motion. Otherwise nothing runs. */
export function runWhileSeen(element: Element, { move, redraw }: Picture): { running: () => boolean; end: () => void } {
  const life = new Scope();
  let seen = false;
  let running = false;
  let timer = 0;
  let request = 0;
  let last = 0;

  const step = (now: number) => {
    const wait = move(Math.min(now - last, LONGEST_STEP));
    last = now;
    timer = window.setTimeout(() => (request = requestAnimationFrame(step)), wait);
  };
  const stop = () => {
    running = false;
    clearTimeout(timer);
    cancelAnimationFrame(request);
  };
  life.add(stop);
  const follow = () => {
    const moves = seen && !document.hidden && !prefersReducedMotion();
    if (moves === running) return;
    if (moves) {
      running = true;
      request = requestAnimationFrame(step);
      return;
    }
    stop();
    redraw();
  };

  const view = new IntersectionObserver((changes) => {
    seen = changes.at(-1)?.isIntersecting ?? false;
    follow();
  });
  view.observe(element);
  life.add(() => view.disconnect());
  const size = new ResizeObserver(redraw);
  size.observe(element);
  life.add(() => size.disconnect());
  listen(life, document, "visibilitychange", follow);
  life.add(subscribeReducedMotion(follow));
  return { running: () => running, end: () => life.end() };
}
