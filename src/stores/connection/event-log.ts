import type { ConnectionEvent } from "./state.ts";

const MOST_OF_A_DEVICE = 50;
const MOST = 200;

/** One device that comes and goes all the time doesn't push out what happened to the others. */
export function withEvent(events: readonly ConnectionEvent[], event: ConnectionEvent): ConnectionEvent[] {
  const counts = new Map<string, number>();
  return [...events, event]
    .toReversed()
    .filter(({ deviceSn }) => {
      const seen = (counts.get(deviceSn) ?? 0) + 1;
      counts.set(deviceSn, seen);
      return seen <= MOST_OF_A_DEVICE;
    })
    .slice(0, MOST)
    .toReversed();
}
