import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { subscribeReducedMotion, prefersReducedMotion } from "#src/utils/reduced-motion.ts";

/** `elapsed` and `delta` in milliseconds of animated time; hidden and still time doesn't count. */
export type AnimationFrame = { elapsed: number; delta: number; reduced: boolean };
type ClockOptions = { fps?: number; isActive?: () => boolean };

const LONGEST_STEP_MS = 64;

/** Draws a small animation beside React: never for a hidden page, and once per change for who wants no motion. */
export function createAnimationClock(
  draw: (frame: AnimationFrame) => void,
  { fps = 60, isActive = () => true }: ClockOptions = {},
) {
  const interval = 1000 / fps;
  const scope = new Scope();
  let isDestroyed = false;
  let request = 0;
  let elapsed = 0;
  let previous: number | undefined;
  let next: number | undefined;

  const isOff = () => isDestroyed || document.hidden;
  const goOn = () => {
    if (!prefersReducedMotion() && isActive()) request = requestAnimationFrame(step);
  };
  function step(now: number): void {
    if (isOff()) return;
    if (next === undefined || now >= next - 1) {
      const delta = previous === undefined ? 0 : Math.min(now - previous, LONGEST_STEP_MS);
      elapsed += delta;
      previous = now;
      next = next === undefined || now - next >= 2 * interval ? now + interval : next + interval;
      draw({ elapsed, delta, reduced: prefersReducedMotion() });
    }
    goOn();
  }
  function invalidate(): void {
    cancelAnimationFrame(request);
    previous = next = undefined;
    if (isOff()) return;
    draw({ elapsed, delta: 0, reduced: prefersReducedMotion() });
    goOn();
  }

  listen(scope, document, "visibilitychange", invalidate);
  scope.add(subscribeReducedMotion(invalidate));
  const theme = new MutationObserver(invalidate);
  theme.observe(document.documentElement, { attributeFilter: ["class"] });
  scope.add(() => theme.disconnect());
  invalidate();
  return {
    invalidate,
    destroy: () => {
      isDestroyed = true;
      cancelAnimationFrame(request);
      scope.end();
    },
  };
}
