import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { port as readPort } from "#shared/device-route.ts";
import { type Ipv4, type Ipv4Block, isInBlock, isPrivateIpv4, parseIpv4 } from "#shared/ipv4.ts";
import { anything, isRecord, list } from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";

export type Endpoint = { host: string; port: number; isIpv6: boolean };

/** Reads "host:port" or "[address]:port"; null for anything else. */
export function parsePeertunEndpoint(text: string): Endpoint | null {
  const trimmed = text.trim();
  const isIpv6 = trimmed.startsWith("[");
  const [, host = "", digits] = (isIpv6 ? /^\[([^\]]+)\]:(\d+)$/ : /^([^:]+):(\d+)$/).exec(trimmed) ?? [];
  const port = readPort(Number(digits));
  return port && host.trim() ? { host: host.trim(), port, isIpv6 } : null;
}

/** Beside the private blocks these lead nowhere in the public network, either. */
const RESERVED: readonly Ipv4Block[] = [
  [[192, 0, 0, 0], 16],
  [[192, 88, 99, 0], 24],
  [[198, 51, 100, 0], 24],
  [[203, 0, 113, 0], 24],
];
/** What a local proxy answers for every name when it makes up addresses of its own. */
const MADE_UP: Ipv4Block = [[198, 18, 0, 0], 15];

export const isClashFakeIpv4 = (address: Ipv4): boolean => isInBlock(address, MADE_UP);

export function isPublicIpv4(text: string): boolean {
  const address = parseIpv4(text);
  return address !== null && !isPrivateIpv4(text) && !RESERVED.some((block) => isInBlock(address, block));
}

/** Asks a DNS service over HTTPS, which no local proxy answers in its place. */
export async function resolveDohIpv4WithFetch(
  hostname: string,
  provider: string,
  timeoutMs: number,
): Promise<string[]> {
  const url = new URL(provider);
  url.searchParams.set("name", hostname);
  url.searchParams.set("type", "A");
  const headers = { accept: "application/dns-json" };
  const response = await fetch(url, { headers, redirect: "error", signal: AbortSignal.timeout(timeoutMs) });
  if (!response.ok) throw new Error(`DoH HTTP ${response.status}`);
  const answer: unknown = await response.json();
  const rows = (isRecord(answer) && list(anything)(answer["Answer"])) || [];
  return rows.flatMap((row) =>
    isRecord(row) && row["type"] === 1 && typeof row["data"] === "string" ? [row["data"]] : [],
  );
}

export const withTimeout = <T>(operation: Promise<T>, timeoutMs: number, label: string): Promise<T> =>
  withinTime(timeoutMs, operation, () => new Error(`${label} timed out after ${timeoutMs}ms`));

const PROVIDERS = [
  "https://dns.google/resolve",
  "https://cloudflare-dns.com/dns-query",
  "https://dns.alidns.com/resolve",
];
const LOOKUP_MS = 4000;

/** The endpoint with an address in place of its name, as the library wants it. */
export async function resolveEndpoint(text: string): Promise<string> {
  const endpoint = parsePeertunEndpoint(text);
  if (!endpoint) throw new Error(`"${text}" is no address with a port`);
  const { host, port } = endpoint;
  if (isIP(host)) return text.trim();
  const own = await withTimeout(lookup(host, { family: 4 }), LOOKUP_MS, `looking up ${host}`).catch(() => undefined);
  if (own && isPublicIpv4(own.address)) return `${own.address}:${port}`;
  const asked = PROVIDERS.map(async (provider) => {
    const found = (await resolveDohIpv4WithFetch(host, provider, LOOKUP_MS)).find(isPublicIpv4);
    if (!found) throw new Error(`${provider} knows no public address of ${host}`);
    return `${found}:${port}`;
  });
  return Promise.any(asked).catch(() => {
    // A server within the user's own network has no public address.
    const local = own && parseIpv4(own.address);
    if (local && !isClashFakeIpv4(local)) return `${own.address}:${port}`;
    throw new Error(`${host} can't be found`);
  });
}
