import { lookup } from "node:dns/promises";
import { isIPv6 } from "node:net";
import { isInBlock, isLocalIpv4, parseIpv4 } from "#shared/ipv4.ts";

const MAPPED = /^::ffff:(\d[\d.]+)$/i;

/** An address of this computer, of the network around it, or of one that the user has made over the internet. */
function isAtHome(ip: string): boolean {
  const ipv4 = parseIpv4(MAPPED.exec(ip)?.[1] ?? ip);
  if (ipv4) return isLocalIpv4(ipv4.join("."), true) || ipv4[0] === 0 || isInBlock(ipv4, [[100, 64, 0, 0], 10]);
  return /^(?:::1?$|f[cd]|fe[89ab]|::ffff:)/i.test(ip);
}

/** Some ways out of a network answer every name with an address of this kind. */
const isOfDetour = (ip: string): boolean => {
  const ipv4 = parseIpv4(ip);
  return ipv4 !== null && isInBlock(ipv4, [[198, 18, 0, 0], 15]);
};

type Resolve = (name: string) => Promise<readonly { address: string }[]>;
const resolved: Resolve = (name) => lookup(name, { all: true });

/** Whether a page would come from this computer or the user's own network, by whatever name it is called. */
export async function leadsHome(address: string, resolve = resolved): Promise<boolean> {
  const { hostname = "" } = URL.parse(address) ?? {};
  const name = hostname.replace(/^\[|\]$|\.$/g, "").toLowerCase();
  if (parseIpv4(name) || isIPv6(name)) return isAtHome(name);
  if (!name.includes(".") || /\.(?:localhost|local|lan|home|internal|home\.arpa)$/.test(name)) return true;
  // What this computer can't find the browser finds neither, unless a way out of the network does it for both.
  const found = await resolve(name).catch(() => []);
  return found.some((one) => isAtHome(one.address));
}

/** Where there is a detour, everything seems to come from this computer, and no name leads to it. */
export async function hasNoDetour(resolve = resolved): Promise<boolean> {
  const found = await resolve("example.com").catch(() => []);
  return !found.some((one) => isOfDetour(one.address));
}
