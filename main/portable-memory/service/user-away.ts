import { setTimeout as pause } from "node:timers/promises";
import type { Native } from "#platform/services.ts";

const IDLE_AFTER_S = 60;
const LOOK_AGAIN_MS = 1000;

/** Tells whether the user has left the computer: its screen is locked, or it sleeps. */
export function watchUserAway({ idle, sleep }: Pick<Native, "idle" | "sleep">, tell: (isAway: boolean) => void): void {
  let words = 0;
  const is = (isAway: boolean) => {
    words++;
    tell(isAway);
  };
  /** What the system says by itself meanwhile is newer. */
  const ask = async () => {
    const asked = words;
    if (!idle) return undefined;
    const isOpen = () => asked === words;
    while (isOpen()) {
      const state = await idle.state(IDLE_AFTER_S).catch(() => undefined);
      if (state && isOpen()) return is(state === "locked");
      await pause(LOOK_AGAIN_MS, undefined, { ref: false });
    }
    return undefined;
  };
  idle?.onLocked(is);
  sleep?.on((isAsleep) => {
    if (isAsleep || !idle) is(isAsleep);
    // Mostly it wants a password by then, and nobody has said so yet.
    else void ask();
  });
  void ask();
}
