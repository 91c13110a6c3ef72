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
