/** A time limit that has passed stays recognisable: users hear of it, but not of what they gave up themselves. */
function aborted({ reason }: AbortSignal): DOMException {
  const isTimeout = reason instanceof DOMException && reason.name === "TimeoutError";
  return isTimeout ? reason : new DOMException("Aborted", "AbortError");
}

/** Lets one waiter give up. The work behind the promise goes on for the others. */
export function raceWithAbortSignal<T>(promise: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return promise;
  return new Promise<T>((resolve, reject) => {
    const abort = () => reject(aborted(signal));
    if (signal.aborted) abort();
    else signal.addEventListener("abort", abort, { once: true });
    promise.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}

export function requireNotAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw aborted(signal);
}
