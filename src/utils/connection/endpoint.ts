import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { port as portReader } from "#shared/device-route.ts";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import type { DiscoveredDevice } from "#shared/lan-discovery.ts";
import { LOCAL_SERVER_PORT } from "#src/constants/local-server.ts";

export type LanCandidate = {
  host: string;
  port?: number | undefined;
  /** "binding" for the account's list, "lan-discovery" for an answer on the local network. */
  source: string;
};

/** Everything that is known of where a device may be. */
export type ConnectionEndpoint = {
  deviceSn: string;
  lanIps: readonly string[];
  lanCandidates?: readonly LanCandidate[];
  /** The port of the device's API as the account's list has it. */
  localServerPort?: number | undefined;
  /** The public address. */
  cloudHost?: string | undefined;
  cloudPort?: number | undefined;
};

export type ResolvedLanCandidate = { host: string; port: number; source?: string };

const MOST_CANDIDATES = 16;

const normalizedHost = (host: string) => host.trim().toLowerCase();
/** It leads to the very computer that uses it. */
export const isLoopback = (host: string): boolean => /^(localhost|127(\.\d+){3}|\[?::1\]?)$/.test(host);

/** An IPv4 address that leads to another computer. */
export function isDirectIpEndpointHost(host: string): boolean {
  const address = normalizedHost(host);
  const parts = address.split(".");
  return !isLoopback(address) && parts.length === 4 && parts.every((part) => /^\d{1,3}$/.test(part) && +part <= 255);
}

/** The addresses on the local network at which the device is looked for, likeliest first. */
export function resolveLanCandidates(endpoint: ConnectionEndpoint): ResolvedLanCandidate[] {
  const { lanCandidates = [], lanIps, localServerPort = LOCAL_SERVER_PORT } = endpoint;
  const named = lanCandidates.slice(0, MOST_CANDIDATES);
  const covered = new Set(named.map(({ host }) => normalizedHost(host)));
  const bare = lanIps.slice(0, MOST_CANDIDATES).filter((host) => !covered.has(normalizedHost(host)));

  const resolved = new Map<string, ResolvedLanCandidate>();
  for (const { host: given, port: givenPort, source } of [
    ...named,
    ...bare.map((host): Partial<LanCandidate> => ({ host })),
  ]) {
    const host = normalizedHost(given ?? "");
    const port = portReader(givenPort) ?? (source === "binding" ? DEVICE_API_PORT : localServerPort);
    const key = `${host}:${port}`;
    if (host && !resolved.has(key) && resolved.size < MOST_CANDIDATES)
      resolved.set(key, { host, port, ...(source && { source }) });
  }
  const all = [...resolved.values()];
  return all.some(({ host }) => isDirectIpEndpointHost(host)) ? all.filter(({ host }) => !isLoopback(host)) : all;
}

/** The endpoint with one more address on the local network. */
export function withLanCandidate(
  endpoint: ConnectionEndpoint,
  { host: given, port, source }: LanCandidate,
): ConnectionEndpoint {
  const { lanCandidates = [], lanIps } = endpoint;
  const host = normalizedHost(given);
  if (!host || lanCandidates.length >= MOST_CANDIDATES) return endpoint;
  const candidate: LanCandidate = { host, source, port: portReader(port) };
  const isKnown = lanCandidates.some((known) => known.host === host && known.port === candidate.port);
  return {
    ...endpoint,
    lanCandidates: isKnown ? lanCandidates : [...lanCandidates, candidate],
    lanIps: lanIps.includes(host) ? lanIps : [...lanIps, host],
  };
}

/** The address at which the device has just answered counts more than what a list remembers. */
export function mergeDiscoveredLanEndpoint(
  endpoint: ConnectionEndpoint,
  discovered: readonly DiscoveredDevice[],
): ConnectionEndpoint {
  const found =
    canonicalSn(endpoint.deviceSn) && discovered.find(({ deviceSn }) => snMatches(deviceSn, endpoint.deviceSn));
  if (!found) return endpoint;
  const { host, port } = found;
  const others = (endpoint.lanCandidates ?? []).filter((known) => known.host !== host || known.port !== port);
  return {
    ...endpoint,
    lanIps: [host, ...endpoint.lanIps.filter((known) => known !== host)],
    lanCandidates: [{ host, port, source: "lan-discovery" }, ...others],
  };
}
