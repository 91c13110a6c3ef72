/**
 * A browser opens six connections to one origin. Bodies must leave some of them to everything else, and long ones a lane
 * to short ones: a screenshot doesn't wait for films.
 */
const LANES = 4;
const LONGEST_SHORT_BODY = 4 * 1024 * 1024;

type Waiting = { isLong: boolean; begin: () => void };

let free = LANES;
const waiting = new Set<Waiting>();
const hasRoom = ({ isLong }: Pick<Waiting, "isLong">) => free > (isLong ? 1 : 0);

/** Runs the work as soon as there is room beside other bodies. Rejects when the signal comes before that. */
export async function inLane<T>(size: number, signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
  signal?.throwIfAborted();
  const isLong = size > LONGEST_SHORT_BODY;
  if (hasRoom({ isLong })) free -= 1;
  else await turn(isLong, signal);
  try {
    return await work();
  } finally {
    free += 1;
    const next = [...waiting].find(hasRoom);
    if (next) {
      free -= 1;
      next.begin();
    }
  }
}

function turn(isLong: boolean, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (end: () => void) => () => {
      waiting.delete(own);
      signal?.removeEventListener("abort", giveUp);
      end();
    };
    const own = { isLong, begin: settle(resolve) };
    const giveUp = settle(() => reject(signal?.reason as Error));
    waiting.add(own);
    signal?.addEventListener("abort", giveUp, { once: true });
  });
}
