/** `tier` lies between two steps while the thumb moves; `gradient` says how far the top step shines. */
export type TierFrame = { tier: number; gradient: number };

const DETENT_DURATION_MS = 150;
const MAX_GRADIENT_DURATION_MS = 200;
const TOP = 2;

const ease = (progress: number) => 1 - (1 - Math.min(1, progress)) ** 3;

/** One clock for the thumb and the fill. A new target starts from wherever the thumb is. */
export function createTierMotion(initial: number, draw: (frame: TierFrame) => void) {
  const resting = (tier: number): TierFrame => ({ tier, gradient: tier === TOP ? 1 : 0 });
  let target = initial;
  let frame = resting(initial);
  let run: { from: TierFrame; start: number; request: number } | undefined;

  const duration = () => DETENT_DURATION_MS + (target === TOP ? MAX_GRADIENT_DURATION_MS : 0);
  function sample(now: number): TierFrame {
    if (!run) return frame;
    const { from, start } = run;
    const elapsed = Math.max(0, now - start);
    const detent = ease(elapsed / DETENT_DURATION_MS);
    const colour = target === TOP ? ease(Math.max(0, elapsed - DETENT_DURATION_MS) / MAX_GRADIENT_DURATION_MS) : detent;
    return {
      tier: from.tier + (target - from.tier) * detent,
      gradient: from.gradient + (resting(target).gradient - from.gradient) * colour,
    };
  }
  function step(): void {
    if (!run) return;
    const now = performance.now();
    frame = sample(now);
    draw(frame);
    if (now - run.start < duration()) run.request = requestAnimationFrame(step);
    else run = undefined;
  }
  function stop(): void {
    if (run) cancelAnimationFrame(run.request);
    run = undefined;
  }

  return {
    setTarget(next: number, immediate = false): void {
      if (next === target && !immediate) return;
      const now = performance.now();
      frame = sample(now);
      stop();
      target = next;
      if (immediate) {
        frame = resting(next);
        draw(frame);
      } else run = { from: frame, start: now, request: requestAnimationFrame(step) };
    },
    redraw: () => draw(frame),
    dispose: stop,
  };
}
