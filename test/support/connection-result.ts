import { type ConnectionResult, desktopRouteResult } from "#src/utils/connection/index.ts";

const baseUrl = "http://127.0.0.1:1";

/** A connection for tests that don't reach a device. `client` answers in place of the device's API. */
export const connectionTo = (deviceSn: string, client: object = { baseUrl }): ConnectionResult => ({
  ...desktopRouteResult(deviceSn, { kind: "lan", baseUrl, transferBaseUrl: baseUrl }),
  client: client as ConnectionResult["client"],
});
