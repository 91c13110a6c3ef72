import { isPrivateIpv4 } from "./ipv4.ts";

const NAMES_AT_HOME = /(^|\.)(localhost|local|internal|lan|home|arpa|test|invalid)$/;

/**
 * The public name or address of a device that runs in the cloud; empty for anything else. It becomes part of a request's
 * address, so nothing passes that a URL parser would read in another way.
 */
export function readCloudHost(value: unknown): string {
  if (typeof value !== "string") return "";
  const host = value.trim().toLowerCase();
  if (host.length > 253 || !/^[^\s/\\?#@:[\]]+$/.test(host) || host.endsWith(".")) return "";
  if (!host.includes(".") || NAMES_AT_HOME.test(host) || isPrivateIpv4(host)) return "";
  const address = `http://${host}`;
  if (!URL.canParse(address)) return "";
  const { hostname, pathname } = new URL(address);
  return hostname === host && pathname === "/" ? host : "";
}
