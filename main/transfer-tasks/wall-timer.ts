import type { Off } from "#platform/shell.ts";

const LOOK_EVERY_MS = 5000;

/**
 * Calls after that time, of which the computer may sleep a part: its timers stand still meanwhile. When somebody sets the
 * clock back, they count.
 */
export function wallTimer(call: () => void, ms: number, now: () => number = Date.now): Off {
  const due = now() + ms;
  let timer: NodeJS.Timeout;
  const wait = (left: number) => {
    const next = Math.min(left, LOOK_EVERY_MS);
    timer = setTimeout(() => {
      if (left <= next || now() >= due) call();
      else wait(left - next);
    }, next).unref();
  };
  wait(ms);
  return () => clearTimeout(timer);
}
