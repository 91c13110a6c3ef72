import { probeRoute } from "./check-route.ts";
import type { DeviceRoute } from "./device-route.ts";
import { DeviceNoResponseError, runRoutedRequest } from "./routed-request.ts";
import type { RoutedDevice } from "./send-device-request.ts";

/** The best way over which the device answers at this moment; undefined when there is none. */
export function answeringRoute({ pool, lifetime: { signal } }: RoutedDevice): Promise<DeviceRoute | undefined> {
  const ask = async (route: DeviceRoute) => {
    if (await probeRoute(route.baseUrl, signal)) return route;
    throw new DeviceNoResponseError(new Error("The device is silent"));
  };
  return runRoutedRequest(pool, { path: "/health", signal }, ask).catch(() => undefined);
}
