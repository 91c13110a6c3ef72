import { setTimeout as pause } from "node:timers/promises";
import type { Side } from "./readings.ts";
import { check, checkNone } from "./report.ts";

const MOST_GROWTH = 1.2;
/** How many seconds timers get to run out by themselves. */
const RUN_OUT = 60;

/** What the second list has more of than the first one. */
function more(before: string[], after: string[]): string[] {
  const known = [...before];
  return after.filter((one) => {
    const at = known.indexOf(one);
    if (at >= 0) known.splice(at, 1);
    return at < 0;
  });
}

/**
 * Remembers what a side holds at rest. The result looks again, and tells whether memory, timers, listeners and sockets
 * are after much use what they were before.
 */
export async function rememberHeld(where: string, side: Side): Promise<() => Promise<void>> {
  const alive = await side.alive();
  // Some timers begin anew now and then, so that one look could miss them.
  for (let look = 0; look < 10; look++) {
    await pause(500);
    alive.push(...more(alive, await side.alive()));
  }
  const memory = await side.memory();

  return async () => {
    let left = more(alive, await side.alive());
    for (let second = 0; second < RUN_OUT && left.length > 0; second++) {
      await pause(1000);
      left = more(alive, await side.alive());
    }
    checkNone(left, `no timer, listener or socket left over in the ${where}`);
    const now = await side.memory();
    const growth = now / memory;
    const change = `${memory.toFixed(1)} → ${now.toFixed(1)} MB, ${growth.toFixed(2)} times`;
    check(growth <= MOST_GROWTH, `memory of the ${where}: ${change}`);
  };
}
