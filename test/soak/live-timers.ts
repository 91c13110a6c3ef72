type Work = (...given: unknown[]) => unknown;

/**
 * Runs in the page and in the host: from now on `liveTimers()` there tells which timers wait, by the code that they will
 * run. It knows nothing of this file.
 */
export function watchTimers(): void {
  const world = globalThis as unknown as Record<string, Work>;
  const live = new Map<unknown, string>();
  for (const [set, clear] of [
    ["setTimeout", "clearTimeout"],
    ["setInterval", "clearInterval"],
  ] as const) {
    const [begin, end] = [world[set]!, world[clear]!];
    const isOnce = set === "setTimeout";
    world[set] = (run, ...given) => {
      const runs: Work = (...late) => {
        if (isOnce) live.delete(timer);
        return (run as Work)(...late);
      };
      const timer = begin.call(globalThis, runs, ...given);
      live.set(timer, `${set}: ${String(run).replaceAll(/\s+/g, " ").slice(0, 90)}`);
      return timer;
    };
    world[clear] = (timer) => {
      live.delete(timer);
      return end.call(globalThis, timer);
    };
  }
  world["liveTimers"] = () => [...live.values()].toSorted();
}
