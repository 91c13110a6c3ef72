const aborted = () => new DOMException("Aborted", "AbortError");

/**
 * Lets the caller go as soon as the signal fires. The request itself is cancelled by the signal that it was given, which
 * can take a moment longer.
 */
export async function raceLocalServerRequestWithAbort<T>(request: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return request();
  if (signal.aborted) throw aborted();
  const { promise: cancelled, reject } = Promise.withResolvers<never>();
  const cancel = () => reject(aborted());
  signal.addEventListener("abort", cancel, { once: true });
  try {
    return await Promise.race([request(), cancelled]);
  } finally {
    signal.removeEventListener("abort", cancel);
  }
}
