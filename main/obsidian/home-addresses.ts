import { isIPv6 } from "node:net";
import { isLocalIpv4 } from "#shared/ipv4.ts";

/** Only these never lead out of the user's own network. The others begin alike on each network, or are public. */
const UNIQUE_LOCAL = /^f[cd][\da-f]{2}:[\da-f:]+$/i;

/** The hosts of a device on the user's own network, each once, as an address has them. */
export function homeHosts(ips: readonly string[], loopbackToo = false): Set<string> {
  const hosts = ips.flatMap((given) => {
    const ip = given.trim().replace(/^\[(.*)\]$/, "$1");
    if (isLocalIpv4(ip, loopbackToo)) return ip;
    return UNIQUE_LOCAL.test(ip) && isIPv6(ip) ? new URL(`http://[${ip}]`).hostname : [];
  });
  return new Set(hosts);
}
