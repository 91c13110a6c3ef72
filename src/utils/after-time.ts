const LOOK_MS = 5000;

/** Acts when that time has passed, also while the computer slept: a plain timer stands still then. The result ends it. */
export function afterTime(ms: number, act: () => void): () => void {
  const [at, atAwake] = [Date.now() + ms, performance.now() + ms];
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    // The clock may also have been set back.
    const left = Math.min(at - Date.now(), atAwake - performance.now());
    if (left > 0) timer = setTimeout(wait, Math.min(left, LOOK_MS));
    else act();
  };
  wait();
  return () => clearTimeout(timer);
}
