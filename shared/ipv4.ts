/** The four numbers of an address such as "192.168.1.20". */
export type Ipv4 = [number, number, number, number];
/** All addresses that begin with the same number of bits. */
export type Ipv4Block = [first: Ipv4, bits: number];

export function parseIpv4(text: string): Ipv4 | null {
  const parts = text.split(".");
  const numbers = parts.map((part) => (/^\d{1,3}$/.test(part) ? Number(part) : Infinity));
  return parts.length === 4 && numbers.every((number) => number <= 255) ? (numbers as Ipv4) : null;
}

const numberOf = ([a, b, c, d]: Ipv4) => a * 2 ** 24 + b * 2 ** 16 + c * 2 ** 8 + d;
export const isInBlock = (address: Ipv4, [first, bits]: Ipv4Block): boolean =>
  Math.floor(numberOf(address) / 2 ** (32 - bits)) === Math.floor(numberOf(first) / 2 ** (32 - bits));

const LOOPBACK: Ipv4Block = [[127, 0, 0, 0], 8];
const AT_HOME: readonly Ipv4Block[] = [
  [[10, 0, 0, 0], 8],
  [[169, 254, 0, 0], 16],
  [[172, 16, 0, 0], 12],
  [[192, 168, 0, 0], 16],
];
const PRIVATE: readonly Ipv4Block[] = [
  ...AT_HOME,
  LOOPBACK,
  [[0, 0, 0, 0], 8],
  [[100, 64, 0, 0], 10],
  [[198, 18, 0, 0], 15],
  [[224, 0, 0, 0], 3],
];

/** In a private, local or reserved block: no address on the public internet. */
export function isPrivateIpv4(text: string): boolean {
  const address = parseIpv4(text);
  return address !== null && PRIVATE.some((block) => isInBlock(address, block));
}

/** An address that a device on the user's own network can have. Simulated devices live on loopback addresses. */
export function isLocalIpv4(text: string, loopbackToo = false): boolean {
  const address = parseIpv4(text);
  if (address?.join(".") !== text) return false;
  return AT_HOME.some((block) => isInBlock(address, block)) || (loopbackToo && isInBlock(address, LOOPBACK));
}
