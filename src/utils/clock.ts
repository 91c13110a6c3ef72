/**
 * A clock for what the page shows: it ticks at once and on time, but only while somebody can see the page, and at once when
 * they can see it again. What is looked up elsewhere has `again`. The result ends it.
 */
export function runClock(everyMs: number, tick: () => void): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const follow = () => {
    clearInterval(timer);
    if (document.hidden) return;
    tick();
    timer = setInterval(tick, everyMs);
  };
  follow();
  document.addEventListener("visibilitychange", follow);
  return () => {
    clearInterval(timer);
    document.removeEventListener("visibilitychange", follow);
  };
}
