/**
 * One signal that fires with the first of several. `release` takes the listeners off again, because some of them live
 * as long as the application.
 */
export function linkSignals(signals: readonly (AbortSignal | undefined)[]): {
  signal: AbortSignal;
  release: () => void;
} {
  const linked = new AbortController();
  const given = signals.filter((signal) => signal !== undefined);
  const fire = (event: { target: EventTarget | null }) => end(event.target as AbortSignal);
  const release = () => {
    for (const signal of given) signal.removeEventListener("abort", fire);
  };
  const end = (first: AbortSignal) => {
    release();
    linked.abort(first.reason);
  };
  const fired = given.find((signal) => signal.aborted);
  if (fired) linked.abort(fired.reason);
  else for (const signal of given) signal.addEventListener("abort", fire, { once: true });
  return { signal: linked.signal, release };
}
