import { canonicalSn } from "#shared/device-serial.ts";
import { isLocalIpv4 } from "#shared/ipv4.ts";
import { isRecord, text } from "#shared/readers.ts";

/** How the page reaches the device that gets the days. Requests find the way by themselves; this says whether and to whom. */
export type SyncTransport = { deviceSn: string; targetDeviceName?: string } & (
  | { mode: "lan"; host: string }
  | { mode: "p2p"; peerId?: string }
  | { mode: "cloud"; gatewayBaseUrl: string }
);

const MOST_NAME = 512;
const isPrivateHost = (host: unknown): host is string =>
  typeof host === "string" &&
  (isLocalIpv4(host, true) || /^(?:localhost|.+\.local|\[?(?:::1|(?:f[cd]|fe80)[\da-f]*:.*)\]?)$/i.test(host));

/** The device's public address. Only an encrypted one without anything else in it. */
export function isPublicDavBaseUrl(value: unknown, domains: readonly string[]): value is string {
  const url = typeof value === "string" && value.length <= 2048 ? URL.parse(value) : null;
  if (!url || url.protocol !== "https:" || (url.port && url.port !== "443")) return false;
  const host = url.hostname.toLowerCase();
  const isPlain = !url.username && !url.password && !url.search && !url.hash && url.pathname === "/";
  const isName = host.includes(".") && !/^\.|\.$|\.\.|\.local$|:/.test(host) && !/^[\d.]+$/.test(host);
  return isPlain && isName && domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
}

/** Undefined for one that can't be taken. */
export function readSyncTransport(raw: unknown, domains: readonly string[]): SyncTransport | "no-identity" | undefined {
  if (!isRecord(raw)) return undefined;
  const { deviceSn, mode, host, peerId, gatewayBaseUrl, targetDeviceName } = raw;
  if (typeof deviceSn !== "string" || !canonicalSn(deviceSn)) return "no-identity";
  const name = text(MOST_NAME)(targetDeviceName);
  const common = { deviceSn, ...(name !== undefined && { targetDeviceName: name }) };
  if (mode === "lan" && isPrivateHost(host)) return { ...common, mode, host };
  if (mode === "p2p") return { ...common, mode, ...(typeof peerId === "string" && { peerId }) };
  if (mode === "cloud" && isPublicDavBaseUrl(gatewayBaseUrl, domains)) return { ...common, mode, gatewayBaseUrl };
  return undefined;
}
