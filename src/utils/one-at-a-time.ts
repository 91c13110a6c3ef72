import { pause } from "./pause.ts";

/**
 * Runs work for each key at once, but never twice at the same time: calls that come while it runs give one more run
 * after it, because what it is about may have changed meanwhile. That one begins after `restMs` at the earliest.
 */
export function oneAtATime(work: (key: string) => Promise<unknown>, restMs = 0): (key: string) => void {
  /** The keys whose work runs, and whether one more run is owed. */
  const running = new Map<string, boolean>();
  const run = async (key: string) => {
    do {
      running.set(key, false);
      try {
        await work(key);
      } catch (error) {
        console.warn("work that nobody waits for failed", key, error);
      }
      if (restMs > 0) await pause(restMs);
    } while (running.get(key));
    running.delete(key);
  };
  return (key) => {
    if (running.has(key)) running.set(key, true);
    else void run(key);
  };
}
