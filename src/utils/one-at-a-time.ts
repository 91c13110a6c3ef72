import { BoundedMap } from "#shared/bounded-map.ts";

/**
 * Runs work for each key at once, but never twice at the same time: calls that come while it runs give one more run
 * after it, because what it is about may have changed meanwhile. The next one begins after `restMs` at the earliest.
 */
export function oneAtATime(work: (key: string) => Promise<unknown>, restMs = 0): (key: string) => void {
  /** The keys whose work runs, and whether one more run is owed. */
  const running = new Map<string, boolean>();
  const endedAt = new BoundedMap<string, number>(64);
  const waiting = new Map<string, ReturnType<typeof setTimeout>>();
  const run = async (key: string) => {
    waiting.delete(key);
    running.set(key, false);
    try {
      await work(key);
    } catch (error) {
      console.warn("work that nobody waits for failed", key, error);
    }
    const isOwed = running.get(key);
    running.delete(key);
    if (restMs > 0) endedAt.set(key, performance.now());
    if (isOwed) start(key);
  };
  const start = (key: string) => {
    clearTimeout(waiting.get(key));
    const rested = performance.now() - (endedAt.get(key) ?? -Infinity);
    if (rested >= restMs) void run(key);
    else
      waiting.set(
        key,
        setTimeout(() => void run(key), Math.min(restMs, restMs - rested)),
      );
  };
  return (key) => {
    if (running.has(key)) running.set(key, true);
    else start(key);
  };
}
