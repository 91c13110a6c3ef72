import { unlessAborted } from "#shared/unless-aborted.ts";

/** A time limit that has passed stays recognisable: users hear of it, but not of what they gave up themselves. */
function aborted(reason: unknown): DOMException {
  const isTimeout = reason instanceof DOMException && reason.name === "TimeoutError";
  return isTimeout ? reason : new DOMException("Aborted", "AbortError");
}

/** Lets one waiter give up. The work behind the promise goes on for the others. */
export const raceWithAbortSignal = <T>(promise: Promise<T>, signal: AbortSignal | undefined): Promise<T> =>
  unlessAborted(promise, signal, aborted);

export function requireNotAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw aborted(signal.reason);
}
