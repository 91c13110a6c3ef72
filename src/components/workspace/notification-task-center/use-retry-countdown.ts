import { useNow } from "#src/hooks/use-now.ts";
import type { CenterTask } from "#src/stores/task-center/index.ts";

/** The time, every second, while one of the tasks counts down; nothing otherwise. */
export function useRetryCountdownClock(tasks: readonly CenterTask[]): number | undefined {
  const isCounting = tasks.some(({ autoRetry }) => autoRetry?.state === "backoff" && autoRetry.nextRetryAt);
  const now = useNow(1000, isCounting);
  return isCounting ? now : undefined;
}
