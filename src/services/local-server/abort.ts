import { unlessAborted } from "#shared/unless-aborted.ts";

const aborted = () => new DOMException("Aborted", "AbortError");

/**
 * Lets the caller go as soon as the signal fires. The request itself is cancelled by the signal that it was given, which
 * can take a moment longer.
 */
export async function raceLocalServerRequestWithAbort<T>(request: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  if (signal?.aborted) throw aborted();
  return unlessAborted(request(), signal, aborted);
}
