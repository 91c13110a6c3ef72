import type { LocalHttpFailure, LocalHttpResult } from "#shared/local-http.ts";
import type { RoutedDeviceRequest } from "./device-request.ts";
import { type LocalHttpRequest, sendLocalHttp } from "./local-http.ts";
import { DeviceRouteUnavailableError } from "./route-pool.ts";
import { type RoutedDevice, sendDeviceRequest } from "./send-device-request.ts";

type Exchange = (cancelled: AbortSignal | undefined) => Promise<LocalHttpResult>;
type Options = {
  /** Carries the exchange out, under a cancel. */
  run?: (exchange: Exchange) => Promise<LocalHttpResult>;
  /** In place of the plain sending over one way. */
  send?: (request: LocalHttpRequest, signal: AbortSignal) => Promise<LocalHttpResult>;
};

/** One exchange with a device over its ways. Whatever becomes of it is a result. */
export async function sendTo(
  device: RoutedDevice | undefined,
  request: RoutedDeviceRequest,
  { run = (exchange) => exchange(undefined), send = sendLocalHttp }: Options = {},
): Promise<LocalHttpResult> {
  const begun = performance.now();
  let sent = false;
  const sendOn = (_: unknown, exchange: LocalHttpRequest, signal: AbortSignal) => {
    sent = true;
    return send(exchange, signal);
  };
  try {
    if (!device) throw new DeviceRouteUnavailableError();
    return await run((cancelled) => sendDeviceRequest(device, undefined, request, cancelled, sendOn));
  } catch (error) {
    return failure(error, sent, begun);
  }
}

/** What ended a request beside the transport: a cancel, or that there is no way to the device. */
export function failure(error: unknown, sent: boolean, begun: number): LocalHttpFailure {
  return {
    ok: false,
    error: error instanceof Error ? error.message : String(error),
    errorCode: error instanceof DeviceRouteUnavailableError ? "network_unreachable" : "unknown",
    errorStage: sent ? "unknown" : "connect",
    requestMayHaveReachedServer: sent,
    elapsedMs: Math.round(performance.now() - begun),
  };
}
