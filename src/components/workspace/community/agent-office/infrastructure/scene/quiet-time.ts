const STEP_MS = 250;

/**
 * Calls back after so much time in which the page could have done something. While it is busy nothing can arrive, so
 * that time doesn't count: on a slow computer everything still comes. The answer calls it off.
 */
export function afterQuietTime(ms: number, run: () => void): () => void {
  let left = Math.ceil(ms / STEP_MS);
  const timer = setInterval(() => {
    if (--left > 0) return;
    clearInterval(timer);
    run();
  }, STEP_MS);
  return () => clearInterval(timer);
}
