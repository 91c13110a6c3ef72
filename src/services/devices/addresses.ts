import { BoundedMap } from "#shared/bounded-map.ts";
import { port } from "#shared/device-route.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { filledText, finite, optional, record, type ReadBy } from "#shared/readers.ts";
import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { keptByDevice } from "./kept-by-device.ts";

/** Where a device said that it was on the local network, and when in milliseconds since 1970. */
const lanEndpoint = record({ ip: filledText(253), port: optional(port), updatedAt: finite });
export type LanEndpoint = ReadBy<typeof lanEndpoint>;

const endpoints = keptByDevice(STORAGE_KEYS.recentLanEndpoints, lanEndpoint);

export const rememberRecentLanEndpoint = (deviceSn: string, ip: string, port?: number): void =>
  void endpoints.set(deviceSn, { ip, ...(port && { port }), updatedAt: Date.now() });
export const getRecentLanEndpoint = endpoints.get;
export const forgetRecentLanEndpoint = endpoints.forget;
export const clearAllRecentLanEndpoints = endpoints.clear;

export function getMostRecentLanEndpoint(): (LanEndpoint & { deviceSn: string }) | undefined {
  const all = Object.entries(endpoints.all()).map(([deviceSn, endpoint]) => ({ ...endpoint, deviceSn }));
  return all.toSorted((a, b) => b.updatedAt - a.updatedAt)[0];
}

signOutSteps.fill("forgetLanEndpoints", clearAllRecentLanEndpoints);

export type ManualHint = { host: string; port: number };

const manualHints = new BoundedMap<string, ManualHint>(64);

/** The user knows where the device is. The next connection to it tries that address first. */
export function setManualHint(deviceSn: string, host: string, port: number): void {
  const sn = canonicalSn(deviceSn);
  if (!sn) return;
  manualHints.set(sn, { host, port });
  void desktop()
    ?.deviceConnections?.reportLanAddress?.(sn, host, port)
    .catch(() => {});
}
export const getManualHint = (deviceSn: string): ManualHint | undefined => manualHints.get(canonicalSn(deviceSn) ?? "");
export const clearManualHint = (deviceSn: string): void => void manualHints.delete(canonicalSn(deviceSn) ?? "");
