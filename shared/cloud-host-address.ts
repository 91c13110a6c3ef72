type Octets = [number, number, number, number];

const DOTTED = /^\d+\.\d+\.\d+\.\d+$/;
const NAMES_AT_HOME = /(^|\.)(localhost|local|internal|lan|home|arpa|test|invalid)$/;

/** In a private, local or reserved block: no address on the public internet. */
export function isPrivateIpv4(text: string): boolean {
  const octets = octetsOf(text);
  if (!octets) return false;
  const [a, b] = octets;
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    a >= 224 ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && b === 168) ||
    (a === 100 && b >= 64 && b < 128) ||
    (a === 198 && (b === 18 || b === 19))
  );
}

/** An address that a device on the user's own network can have. Simulated devices live on loopback addresses. */
export function isLocalIpv4(text: string, loopbackToo = false): boolean {
  const octets = octetsOf(text);
  if (!octets || octets.join(".") !== text) return false;
  const [a, b] = octets;
  return (
    a === 10 ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && b === 168) ||
    (loopbackToo && a === 127)
  );
}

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

function octetsOf(text: string): Octets | undefined {
  if (!DOTTED.test(text)) return undefined;
  const octets = text.split(".").map(Number) as Octets;
  return octets.every((octet) => octet <= 255) ? octets : undefined;
}
