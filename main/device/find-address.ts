import { setTimeout as after } from "node:timers/promises";
import type { RouteAddress } from "./device-route.ts";

/** Known addresses get this start before the whole network is asked. */
const HEAD_START_MS = 250;

/**
 * The first address at which the device proves to be itself; undefined when there is none. Nothing waits for an address
 * that doesn't answer.
 */
export async function findAddress(
  known: readonly RouteAddress[],
  verify: (address: RouteAddress, signal: AbortSignal) => Promise<void>,
  askNetwork: (() => Promise<RouteAddress[]>) | undefined,
  ended: AbortSignal,
): Promise<RouteAddress | undefined> {
  const over = new AbortController();
  const signal = AbortSignal.any([ended, over.signal]);
  const first = (addresses: readonly RouteAddress[]) =>
    Promise.any(addresses.map((address) => verify(address, signal).then(() => address))).catch(() => undefined);
  try {
    const atKnown = first(known);
    const early = await Promise.race([atKnown, after(HEAD_START_MS, undefined, { signal }).catch(() => undefined)]);
    if (early || !askNetwork) return early ?? (await atKnown);
    const elsewhere = askNetwork().then(first);
    return (await Promise.race([atKnown, elsewhere])) ?? (await atKnown) ?? (await elsewhere);
  } finally {
    over.abort();
  }
}
