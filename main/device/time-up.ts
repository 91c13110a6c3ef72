/**
 * Ends the patience with another side. What it sent while this process itself stood still is read first: on a busy computer,
 * the time is up before anybody could look. The result stops waiting.
 */
export function whenTimeIsUp(ms: number, end: () => void): () => void {
  let last: NodeJS.Immediate | undefined;
  const timer = setTimeout(() => (last = setImmediate(end)), ms);
  return () => {
    clearTimeout(timer);
    clearImmediate(last);
  };
}
