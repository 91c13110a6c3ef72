import { useEffect, useState } from "react";
import type { CenterTask } from "#src/stores/task-center/index.ts";

/** The time, every second, while one of the tasks counts down; nothing otherwise. */
export function useRetryCountdownClock(tasks: readonly CenterTask[]): number | undefined {
  const isCounting = tasks.some(({ autoRetry }) => autoRetry?.state === "backoff" && autoRetry.nextRetryAt);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isCounting) return;
    const tick = () => setNow(Date.now());
    tick();
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [isCounting]);
  return isCounting ? now : undefined;
}
