import type { BoundDevice } from "#shared/bridge/device-calls.ts";
import { readCloudHost } from "#shared/cloud-host-address.ts";
import { buildOtaBaseUrl } from "#shared/device-ports.ts";
import { port as readPort, type RouteKind } from "#shared/device-route.ts";
import { isLocalIpv4 } from "#shared/ipv4.ts";

/** Where a way leads, before it has a kind. */
export type RouteAddress = {
  /** Origin of the device's API. */
  readonly baseUrl: string;
  /** Origin for files and media. */
  readonly transferBaseUrl: string;
  /** The device's firmware service. Through a tunnel it has to be opened first. */
  resolveOtaBaseUrl(): Promise<string>;
};

/** A verified way to a device. It stays the same object for as long as it is the selected one. */
export type DeviceRoute = RouteAddress & { readonly kind: RouteKind };

export type Endpoint = BoundDevice["addresses"][number];

/** The address of a way without a tunnel; undefined when host or port can't be the device's. */
export function addressFor(
  shape: BoundDevice["shape"],
  { host, port }: Endpoint,
  loopbackToo = false,
): RouteAddress | undefined {
  const fits = shape === "cloud" ? readCloudHost(host) === host.toLowerCase() : isLocalIpv4(host, loopbackToo);
  if (!fits || readPort(port) === undefined) return undefined;
  const baseUrl = `http://${host}:${port}`;
  return { baseUrl, transferBaseUrl: baseUrl, resolveOtaBaseUrl: async () => buildOtaBaseUrl(baseUrl) };
}
