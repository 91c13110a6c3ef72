/** A browser opens six connections to one origin. Long bodies must leave some of them to everything else. */
const LANES = 3;

let free = LANES;
const waiting = new Set<() => void>();

/** Runs the work as soon as there is room beside other long bodies. Rejects when the signal comes before that. */
export async function inLane<T>(signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
  signal?.throwIfAborted();
  if (free > 0) free -= 1;
  else await turn(signal);
  try {
    return await work();
  } finally {
    const [next] = waiting;
    if (next) next();
    else free += 1;
  }
}

function turn(signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (end: () => void) => () => {
      waiting.delete(begin);
      signal?.removeEventListener("abort", giveUp);
      end();
    };
    const begin = settle(resolve);
    const giveUp = settle(() => reject(signal?.reason as Error));
    waiting.add(begin);
    signal?.addEventListener("abort", giveUp, { once: true });
  });
}
