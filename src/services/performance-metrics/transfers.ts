import { sizeBucket } from "#shared/diagnostics/performance-report.ts";
import type { TaskCenterTask, TaskStatus } from "#shared/transfer/task-center.ts";
import {
  beginPerformanceOperation,
  finishPerformanceOperation,
  performanceEpoch,
  type PerformanceOperation,
  recordPerformanceDuration,
  recordPerformanceMeasurement,
} from "./index.ts";

const MOST_TRACKED = 500;
const OUTCOMES: Partial<Record<TaskStatus, string>> = {
  completed: "success",
  failed: "failure",
  partial_failed: "partial",
  cancelled: "cancelled",
};

type Tracked = {
  status: TaskStatus;
  epoch: number;
  queued: PerformanceOperation | undefined;
  active: PerformanceOperation | undefined;
  bytesAtStart: number | undefined;
  skipped: number;
  runningMs: number;
  hasRun: boolean;
};
const tracked = new Map<string, Tracked>();

/** The device's own tasks are "task". Nothing is transferred in them. */
type Task = { type: TaskCenterTask["type"] | "task" } & Pick<
  TaskCenterTask,
  "id" | "status" | "transferredBytes" | "totalBytes" | "skippedCount"
>;

export const transferAttributes = ({ type, totalBytes }: Pick<Task, "type" | "totalBytes">) => ({
  direction: type,
  size_bucket: sizeBucket(totalBytes),
});

/** Measures how long transfers wait and run, and how fast, from what the task center shows of them. */
export function observeTransferSnapshot({ tasks }: { tasks: readonly Task[] }): void {
  if (performanceEpoch() === null) return tracked.clear();
  const listed = new Set<string>();
  for (const task of tasks) {
    if (task.type === "task") continue;
    listed.add(task.id);
    observe(task);
  }
  for (const id of tracked.keys()) if (!listed.has(id)) tracked.delete(id);
}

function observe(task: Task): void {
  const { id, status, transferredBytes, skippedCount = 0 } = task;
  const known = tracked.get(id);
  const outcome = OUTCOMES[status];
  if (!known) {
    const operation = outcome || tracked.size >= MOST_TRACKED ? undefined : beginPerformanceOperation();
    if (!operation) return;
    const isRunning = status === "running";
    tracked.set(id, {
      status,
      epoch: operation.epoch,
      queued: status === "queued" ? operation : undefined,
      active: isRunning ? operation : undefined,
      bytesAtStart: transferredBytes,
      skipped: skippedCount,
      runningMs: 0,
      hasRun: isRunning,
    });
    return;
  }
  if (known.status === status) return;
  known.status = status;
  const attributes = (how: string) => ({ ...transferAttributes(task), outcome: how });
  if (status === "running") {
    finishPerformanceOperation("transfer_queue", known.queued, attributes("success"));
    known.queued = undefined;
    known.active = beginPerformanceOperation();
    known.hasRun ||= known.active !== undefined;
    [known.bytesAtStart, known.skipped] = [transferredBytes, skippedCount];
  } else if (status === "paused") closeSegment(known, task, attributes("success"));
  else if (outcome) {
    closeSegment(known, task, attributes(outcome));
    if (known.hasRun) recordPerformanceDuration("transfer_active", known.runningMs, attributes(outcome), known.epoch);
    else finishPerformanceOperation("transfer_queue", known.queued, attributes(outcome));
    tracked.delete(id);
  }
}

/** A time in which the transfer ran without a pause. */
function closeSegment(
  known: Tracked,
  { transferredBytes, skippedCount = 0 }: Task,
  attributes: Record<string, string>,
) {
  const { active, bytesAtStart, skipped } = known;
  known.active = undefined;
  known.bytesAtStart = undefined;
  known.skipped = skippedCount;
  if (!active) return;
  const elapsed = Math.max(0, performance.now() - active.begun);
  known.runningMs += elapsed;
  // Skipped files count as done, though no byte of them was moved.
  if (skipped > 0 || skippedCount > 0 || bytesAtStart === undefined) return;
  const moved = transferredBytes - bytesAtStart;
  if (moved >= 0 && elapsed > 0)
    recordPerformanceMeasurement("transfer_throughput", (moved * 1000) / elapsed, attributes, active.epoch);
}
