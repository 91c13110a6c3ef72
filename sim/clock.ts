export type Clock = {
  /** Milliseconds since 1970, as the home counts them. */
  now: () => number;
  /** Runs the work when the home's clock shows this time. Answers how to give it up. */
  at: (time: number, work: () => unknown) => () => void;
  /** Runs it again and again; once only for all the times that were skipped when the clock was put forward. */
  every: (milliseconds: number, work: () => unknown) => () => void;
  /** What comes due on the way happens in its order, each at its own time. Settles when it has. */
  putForward: (milliseconds: number) => Promise<void>;
};

/** A timer of this computer can't wait longer. */
const LONGEST_WAIT = 2 ** 31 - 1;

type Due = { time: number; work: () => unknown; timer: NodeJS.Timeout | undefined };

/** The time of everything in the home. It can be put forward, while the computer's own clock stays as it is. */
export function newClock(computer: () => number): Clock {
  let ahead = 0;
  const waiting = new Set<Due>();
  const now = () => computer() + ahead;

  const wait = (due: Due) => {
    const left = Math.max(due.time - now(), 0);
    due.timer = setTimeout(() => (left > LONGEST_WAIT ? wait(due) : run(due)), Math.min(left, LONGEST_WAIT));
  };
  const giveUp = (due: Due) => {
    clearTimeout(due.timer);
    waiting.delete(due);
  };
  const run = (due: Due): unknown => {
    giveUp(due);
    return due.work();
  };
  const at: Clock["at"] = (time, work) => {
    const due: Due = { time, work, timer: undefined };
    waiting.add(due);
    wait(due);
    return () => giveUp(due);
  };

  return {
    now,
    at,
    every: (milliseconds, work) => {
      let stop = () => {};
      const again = () => (stop = at(now() + milliseconds, next));
      const next = () => {
        again();
        return work();
      };
      again();
      return () => stop();
    },
    putForward: async (milliseconds) => {
      const end = now() + Math.max(milliseconds, 0);
      // What comes again by itself has its turn once.
      const had = new Set<() => unknown>();
      for (;;) {
        const [next] = [...waiting]
          .filter(({ time, work }) => time <= end && !had.has(work))
          .toSorted((a, b) => a.time - b.time);
        if (!next) break;
        ahead += Math.max(next.time - now(), 0);
        had.add(next.work);
        await run(next);
      }
      ahead += Math.max(end - now(), 0);
      for (const due of waiting) {
        clearTimeout(due.timer);
        wait(due);
      }
    },
  };
}
