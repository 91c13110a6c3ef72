import type { DeviceRoute } from "./device-route.ts";
import { type DeviceRoutePool, DeviceRouteUnavailableError } from "./route-pool.ts";

/** One send got no answer from the device. The cause is what the caller gets to see when no other way is left. */
export class DeviceNoResponseError extends Error {
  override readonly cause: unknown;
  /** In place of the request's path where it says whether a tunnel is tried again. */
  readonly path: string | undefined;
  /** False when the device may have run the request, so that it must not be sent again. */
  readonly repeatable: boolean;

  constructor(cause: unknown, { path, repeatable = true }: { path?: string; repeatable?: boolean } = {}) {
    super("The device didn't answer");
    this.cause = cause;
    this.path = path;
    this.repeatable = repeatable;
  }
}

export type RoutedRequest = {
  path: string;
  signal?: AbortSignal | undefined;
  firmware?: boolean | undefined;
  disableFailover?: boolean | undefined;
};

const MOST_P2P_SENDS = 3;

/** Paths whose silence over a tunnel isn't tried again. */
const TRIED_ONCE: readonly string[] = [];
export const skipsP2pRetry = (path: string): boolean => TRIED_ONCE.includes(path.split("?")[0] ?? "");

/**
 * Sends over the best way, and over the next one when the device doesn't answer. `send` reports that by throwing
 * `DeviceNoResponseError`; its value and every other error end the request.
 */
export async function runRoutedRequest<T>(
  pool: DeviceRoutePool,
  request: RoutedRequest,
  send: (route: DeviceRoute, interrupt: AbortSignal | undefined) => Promise<T>,
): Promise<T> {
  const { path, signal, firmware = false, disableFailover = false } = request;
  const startedAt = performance.now();
  let excludeLan = false;
  let p2pSends = 0;
  let silence: DeviceNoResponseError | undefined;

  for (;;) {
    signal?.throwIfAborted();
    const route =
      pool.selectRoute({ excludeLan }) ??
      (await pool.waitForRoute({ excludeLan, signal, startedAt }).catch((error: unknown) => {
        // The last real failure says more than a missing way.
        throw silence && error instanceof DeviceRouteUnavailableError ? silence.cause : error;
      }));
    const { lan } = pool.getSnapshot();
    const end = route.kind === "lan" ? pool.useLan() : undefined;
    try {
      return await send(route, route.kind === "lan" ? pool.lanSendSignal() : undefined);
    } catch (error) {
      if (!(error instanceof DeviceNoResponseError)) throw error;
      if (disableFailover) throw error.cause;
      silence = error;
    } finally {
      end?.();
    }
    if (route.kind === "lan") {
      if (!firmware) pool.reportLanNoResponse(lan);
      excludeLan = true;
    }
    const isOver =
      !silence.repeatable ||
      route.kind === "cloud" ||
      (route.kind === "p2p" && (++p2pSends >= MOST_P2P_SENDS || skipsP2pRetry(silence.path ?? path)));
    if (isOver) throw silence.cause;
  }
}
