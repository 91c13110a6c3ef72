import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { port as readPort } from "#shared/device-route.ts";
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

type Ipv4 = [number, number, number, number];

export function parseIpv4(text: string): Ipv4 | null {
  const parts = text.split(".");
  const numbers = parts.map((part) => (/^\d{1,3}$/.test(part) ? Number(part) : Infinity));
  return parts.length === 4 && numbers.every((number) => number <= 255) ? (numbers as Ipv4) : null;
}

/** Blocks that lead nowhere in the public network: the address with the number of bits that count. */
const NOT_PUBLIC: [Ipv4, number][] = [
  [[0, 0, 0, 0], 8],
  [[10, 0, 0, 0], 8],
  [[100, 64, 0, 0], 10],
  [[127, 0, 0, 0], 8],
  [[169, 254, 0, 0], 16],
  [[172, 16, 0, 0], 12],
  [[192, 0, 0, 0], 16],
  [[192, 88, 99, 0], 24],
  [[192, 168, 0, 0], 16],
  [[198, 51, 100, 0], 24],
  [[203, 0, 113, 0], 24],
  [[224, 0, 0, 0], 3],
];
/** What a local proxy answers for every name when it makes up addresses of its own. */
const MADE_UP: [Ipv4, number] = [[198, 18, 0, 0], 15];

const bitsOf = ([a, b, c, d]: Ipv4) => a * 2 ** 24 + b * 2 ** 16 + c * 2 ** 8 + d;
const isWithin = (address: Ipv4, [block, bits]: [Ipv4, number]) =>
  Math.floor(bitsOf(address) / 2 ** (32 - bits)) === Math.floor(bitsOf(block) / 2 ** (32 - bits));

export const isClashFakeIpv4 = (address: Ipv4): boolean => isWithin(address, MADE_UP);

export function isPublicIpv4(text: string): boolean {
  const address = parseIpv4(text);
  return address !== null && !isClashFakeIpv4(address) && !NOT_PUBLIC.some((block) => isWithin(address, block));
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
