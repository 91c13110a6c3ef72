import { Scope } from "#shared/scope.ts";
import { onReturn } from "#src/services/page/on-return.ts";

/** What happens together, as when a window comes back and gets the keyboard, asks once. */
const TOGETHER_MS = 1000;

type Follow = {
  /** Answers false when it failed. */
  look: () => Promise<boolean>;
  /** Milliseconds until the next look, after so many that failed in a row. */
  wait: (failed: number) => number;
};

/** Looks again and again, never twice at once. A hidden window asks nothing, and once as soon as it shows again. */
export function followWhileVisible(life: Scope, { look, wait }: Follow): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failed = 0;
  let isLooking = false;
  let begunAt = -Infinity;
  const next = () => {
    clearTimeout(timer);
    if (!life.ended) timer = setTimeout(() => void act(), wait(failed));
  };
  const act = async () => {
    if (isLooking) return;
    if (document.visibilityState === "hidden") return next();
    isLooking = true;
    begunAt = performance.now();
    failed = (await look().catch(() => false)) ? 0 : failed + 1;
    isLooking = false;
    next();
  };
  const show = () => {
    if (document.visibilityState === "visible" && performance.now() - begunAt >= TOGETHER_MS) void act();
  };
  life.add(() => clearTimeout(timer));
  life.add(onReturn(show));
  next();
}
