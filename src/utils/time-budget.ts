/**
 * What is left of a limit that several steps share, in whole milliseconds and never nothing. The clock of the computer may
 * be set meanwhile.
 */
export function timeBudget(timeoutMs: number): () => number {
  const end = performance.now() + timeoutMs;
  return () => Math.max(1, Math.ceil(end - performance.now()));
}
