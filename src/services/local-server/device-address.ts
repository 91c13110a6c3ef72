import { trimEnd } from "#shared/trim-end.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import type { DeviceTarget } from "#src/utils/http/local-http/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { reachableHost } from "#src/utils/simulated-host.ts";
import type { SessionClient } from "./device-session.ts";
import { LocalTransportError } from "./errors.ts";

/** Where one client sends its requests. */
export type ClientAddress = SessionClient & {
  /** The host knows the ways to this device and carries every request over the best one. */
  readonly managed: boolean;
};

/** `address` is a whole address or a bare host. */
export function baseUrlOf(address: string, port: number): string {
  if (/^https?:\/\//i.test(address)) return address;
  const host = address.includes(":") && !address.startsWith("[") ? `[${address}]` : reachableHost(address);
  return `http://${host}:${port}`;
}

export const joinedUrl = (baseUrl: string, path: string): string => trimEnd(baseUrl, "/") + path;

/** Where a request goes, as the page's exit wants it. */
export function routed(
  { deviceSn, baseUrl, managed }: ClientAddress,
  address: string,
  disableFailover?: boolean,
): { url: string; device?: DeviceTarget } {
  const path = theirAddress(address);
  const url = joinedUrl(baseUrl, path);
  return managed ? { url, device: { sn: deviceSn, path, disableFailover } } : { url };
}

/**
 * For what pages open themselves: the address at which the device answers right now. While the host knows of none, the
 * earlier one may be somebody else's, who mustn't get the device's token.
 */
export async function liveBaseUrl({ deviceSn, baseUrl, managed }: ClientAddress): Promise<string> {
  const route = managed ? await desktop()?.deviceConnections?.currentRoute?.(deviceSn) : undefined;
  if (route === null)
    throw new LocalTransportError("No verified device route", "network_unreachable", "connect", 0, false);
  return route?.baseUrl ?? baseUrl;
}

/** The same, once the device has answered there: what is opened at a dead address can't be told from what was lost. */
export async function answeringBaseUrl(client: ClientAddress): Promise<string> {
  const route = client.managed ? await desktop()?.deviceConnections?.answeringRoute?.(client.deviceSn) : undefined;
  // One that is too busy to answer at once may still be there.
  return route?.baseUrl ?? liveBaseUrl(client);
}
