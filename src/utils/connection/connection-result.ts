import type { DesktopRoute, RouteKind } from "#shared/device-route.ts";
import { createLocalServerClient, type LocalServerClient } from "#src/services/local-server/index.ts";

/** The live connection to one device. Every new connection is a new record. */
export type ConnectionResult = {
  deviceSn: string;
  mode: RouteKind;
  host: string;
  port: number;
  /** Where the device's API answers. */
  baseUrl: string;
  /** Where files are transferred. Only the host knows it. */
  transferBaseUrl?: string;
  /** Where the device's chat is spoken; the chat adds the parameters. */
  wsUrl: string;
  client: LocalServerClient;
  /** On the local network. */
  deviceIp?: string;
  /** Through a tunnel. */
  tunnelPort?: number;
  peerId?: string;
  /** At the device's public address. */
  cloudBaseUrl?: string;
  cloudHost?: string;
  cloudPort?: number;
};

/** A connection over the way that the host has found. The host moves its requests to another way when it must. */
export function desktopRouteResult(deviceSn: string, route: DesktopRoute): ConnectionResult {
  const { kind, baseUrl, transferBaseUrl, peerId } = route;
  const { hostname: host, port: explicitPort, protocol } = new URL(baseUrl);
  const port = Number(explicitPort) || (protocol === "https:" ? 443 : 80);
  return {
    deviceSn,
    mode: kind,
    host,
    port,
    baseUrl,
    transferBaseUrl,
    wsUrl: `${baseUrl.replace(/^http/, "ws")}/ws/chat?v=1`,
    client: createLocalServerClient(baseUrl, deviceSn, undefined, true),
    ...(kind === "lan" && { deviceIp: host }),
    ...(kind === "p2p" && { tunnelPort: port, ...(peerId && { peerId }) }),
    ...(kind === "cloud" && { cloudBaseUrl: baseUrl, cloudHost: host, cloudPort: port }),
  };
}

/** A connection that the page has made by itself. */
export function directResult(
  mode: "lan" | "cloud",
  client: LocalServerClient,
  { host, port }: { host: string; port: number },
): ConnectionResult {
  const { deviceSn, baseUrl } = client;
  const socket = `${baseUrl.replace(/^http/, "ws")}/ws/chat`;
  const way =
    mode === "lan"
      ? { wsUrl: `${socket}?v=1`, deviceIp: host }
      : { wsUrl: socket, cloudBaseUrl: baseUrl, cloudHost: host, cloudPort: port };
  return { deviceSn, mode, host, port, baseUrl, client, ...way };
}
