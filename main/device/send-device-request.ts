import { isRead, type LocalHttpFailure, type LocalHttpResult, type TransportCode } from "#shared/local-http.ts";
import type { RoutedDeviceRequest } from "./device-request.ts";
import type { DeviceRoute } from "./device-route.ts";
import { linkSignals } from "./link-signals.ts";
import { lastingLoss } from "./lasting-loss.ts";
import type { LocalHttpRequest } from "./local-http.ts";
import { TimeUp } from "./open-http.ts";
import type { DeviceRoutePool } from "./route-pool.ts";
import { DeviceNoResponseError, runRoutedRequest } from "./routed-request.ts";

/** A bound device as requests see it. `lifetime` fires when the device is no longer bound. */
export type RoutedDevice = {
  readonly pool: DeviceRoutePool;
  readonly lifetime: AbortController;
  readonly identityKey?: string | undefined;
  /** Called for every piece that goes or comes over the local network. */
  readonly heardOnLan?: () => void;
  /** Called when a request got no answer over another way than the local network, whose pool hears of it. */
  readonly missed?: (route: DeviceRoute) => void;
};

type Send<Owner> = (owner: Owner, request: LocalHttpRequest, signal: AbortSignal) => Promise<LocalHttpResult>;

/** On the local network a connection stands at once, or the address is dead. */
export const LAN_CONNECT_MS = 3000;
const NO_ANSWER: ReadonlySet<TransportCode> = new Set<TransportCode>([
  "connection_refused",
  "connection_reset",
  "host_not_found",
  "network_unreachable",
  "timeout",
]);

/**
 * Sends a page's request over the device's ways, all within the request's one time limit. A write is offered to the
 * next way only while it is certain that the device saw nothing of it. Transport failures are results; what is thrown
 * is a cancel, or that there is no way at all.
 */
export async function sendDeviceRequest<Owner>(
  device: RoutedDevice,
  owner: Owner,
  request: RoutedDeviceRequest,
  cancelled: AbortSignal | undefined,
  send: Send<Owner>,
): Promise<LocalHttpResult> {
  const { path, service, disableFailover, ...fields } = request;
  const { timeoutMs } = request;
  const firmware = service === "firmware";
  const begun = performance.now();
  const elapsedMs = () => Math.round(performance.now() - begun);
  const timeUp = new AbortController();
  const timer = setTimeout(() => timeUp.abort(new TimeUp(timeoutMs)), timeoutMs);
  const ends = linkSignals([device.lifetime.signal, cancelled]);
  const ownTime = linkSignals([ends.signal, timeUp.signal]);
  let unanswered: LocalHttpFailure | undefined;

  try {
    return await runRoutedRequest(
      device.pool,
      { path, signal: ownTime.signal, firmware, disableFailover },
      async (route, interrupt) => {
        const lasting = interrupt && !isRead(request.method) ? lastingLoss(device.pool, route, interrupt) : undefined;
        const lost = lasting?.signal ?? interrupt;
        const attempt = linkSignals([ownTime.signal, lost]);
        try {
          const origin = firmware ? new URL(await route.resolveOtaBaseUrl()).origin : route.baseUrl;
          ends.signal.throwIfAborted();
          const isLan = route.kind === "lan";
          const result = await send(
            owner,
            {
              ...fields,
              url: origin + path,
              // A new connection tells whether the device is there before a write leaves.
              ...(isLan && {
                connectMs: LAN_CONNECT_MS,
                freshConnection: !isRead(request.method),
                onLife: device.heardOnLan,
              }),
            },
            attempt.signal,
          );
          ends.signal.throwIfAborted();
          if (result.ok || result.errorStage === "response_body") return result;
          if (!lost?.aborted && !NO_ANSWER.has(result.errorCode)) return result;
          if (!isLan) device.missed?.(route);
          unanswered = { ...result, elapsedMs: elapsedMs() };
          const repeatable = isRead(request.method) || !result.requestMayHaveReachedServer;
          throw new DeviceNoResponseError(unanswered, { repeatable });
        } finally {
          attempt.release();
          lasting?.release();
        }
      },
    );
  } catch (error) {
    if (error === unanswered && unanswered) return unanswered;
    if (!timeUp.signal.aborted || ends.signal.aborted) throw error;
    // The time ran out between two sends, or before the first one.
    return (
      unanswered ?? {
        ok: false,
        error: new TimeUp(timeoutMs).message,
        errorCode: "timeout",
        errorStage: "connect",
        requestMayHaveReachedServer: false,
        elapsedMs: elapsedMs(),
      }
    );
  } finally {
    clearTimeout(timer);
    ownTime.release();
    ends.release();
  }
}
