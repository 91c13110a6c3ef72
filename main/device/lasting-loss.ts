import type { DeviceRoute } from "./device-route.ts";
import type { DeviceRoutePool } from "./route-pool.ts";

/** A device that is busy with what it was sent may be this late to say that it is there. */
const GRACE_MS = 10_000;

/**
 * For a write that can't be sent again over another way: fires when its way over the local network is lost and doesn't
 * come back. `lost` fires when the way is given up for the first time.
 */
export function lastingLoss(pool: DeviceRoutePool, { baseUrl }: DeviceRoute, lost: AbortSignal) {
  const lasting = new AbortController();
  let grace: NodeJS.Timeout | undefined;
  let watched = lost;
  const begin = () => {
    grace = setTimeout(() => {
      const { lan } = pool.getSnapshot();
      if (lan?.route?.baseUrl === baseUrl) watch(lan.lost.signal);
      else lasting.abort(watched.reason);
    }, GRACE_MS);
  };
  const watch = (signal: AbortSignal) => {
    watched = signal;
    if (signal.aborted) begin();
    else signal.addEventListener("abort", begin, { once: true });
  };
  watch(lost);
  return {
    signal: lasting.signal,
    release: () => {
      clearTimeout(grace);
      watched.removeEventListener("abort", begin);
    },
  };
}
