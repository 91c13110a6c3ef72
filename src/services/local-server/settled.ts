import { LocalTransportError } from "./errors.ts";

/** The device may have done what it was asked for. */
export const isUnclear = (error: unknown): boolean =>
  error instanceof LocalTransportError && error.requestMayHaveReachedServer;

/** A change whose answer may get lost. Then `find` looks at what the device holds: undefined means that nothing happened. */
export async function settled<T>(change: () => Promise<T>, find: () => Promise<T | undefined>): Promise<T> {
  try {
    return await change();
  } catch (error) {
    const found = isUnclear(error) ? await find().catch(() => undefined) : undefined;
    if (found === undefined) throw error;
    return found;
  }
}

/** The same for a change that either holds or doesn't: `isSo` asks the device. */
export async function settledIf(change: () => Promise<unknown>, isSo: () => Promise<boolean>): Promise<void> {
  await settled(change, async () => (await isSo()) || undefined);
}

/** Makes something new, once. After a lost answer it is the one that wasn't in the list before. */
export async function madeOnce<T>(
  make: () => Promise<T>,
  list: () => Promise<readonly T[]>,
  { idOf, isIt }: { idOf: (one: T) => unknown; isIt: (one: T) => boolean },
): Promise<T> {
  const before = new Set((await list()).map(idOf));
  return settled(make, async () => (await list()).find((one) => isIt(one) && !before.has(idOf(one))));
}
