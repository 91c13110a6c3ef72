/** In milliseconds. Beyond it a timer fires at once. */
export const LONGEST_TIMER = 2_147_483_647;

/** Waits for the work only so long; then it fails with what `late` gives. The work itself goes on. */
export function withinTime<T>(timeoutMs: number, work: Promise<T>, late: () => Error): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeUp = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(late()), timeoutMs);
  });
  return Promise.race([work, timeUp]).finally(() => clearTimeout(timer));
}

/** Waits for the work only so long, and then goes on with `late`. So does the work itself. */
export function waitAtMost<T, Late = undefined>(timeoutMs: number, work: Promise<T>, late?: Late): Promise<T | Late> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeUp = new Promise<Late>((resolve) => {
    timer = setTimeout(() => resolve(late as Late), timeoutMs);
  });
  return Promise.race([work, timeUp]).finally(() => clearTimeout(timer));
}
