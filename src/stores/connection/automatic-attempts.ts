const MOST = 5;
const REARM_MS = 5 * 60_000;

/**
 * What the page has tried by itself since the user last wished for the device. Times are those of `performance.now`,
 * which nobody sets back.
 */
export const automaticAttempts = {
  /** Live connections that were torn down because they seemed dead. */
  count: 0,
  lastAt: -Infinity,
  /** Searches for a lost device that found nothing. */
  inVain: 0,
  /** When the last reconnect began, whoever wished for it. */
  reconnectedAt: -Infinity,

  areUsedUp: (): boolean => automaticAttempts.count >= MOST,

  /** False when it is enough. */
  take(): boolean {
    if (automaticAttempts.areUsedUp()) return false;
    automaticAttempts.count += 1;
    automaticAttempts.lastAt = performance.now();
    return true;
  },

  /** After a quiet time the next trouble is a new one. */
  rearm(): void {
    if (performance.now() - automaticAttempts.lastAt > REARM_MS) automaticAttempts.count = 0;
  },

  beginAnew(): void {
    Object.assign(automaticAttempts, { count: 0, inVain: 0, reconnectedAt: -Infinity });
  },
};
