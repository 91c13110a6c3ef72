/**
 * A local IPv6 address that no other network has, as the host of a web address. Undefined for every other text: the rest
 * is public, or begins alike everywhere.
 */
export function uniqueLocalIpv6(text: string): string | undefined {
  const address = text.trim().replace(/^\[(.*)\]$/, "$1");
  return /^f[cd][\da-f]{2}:[\da-f:]+$/i.test(address) ? URL.parse(`http://[${address}]`)?.hostname : undefined;
}
