import { LocalTaskStatus } from "#shared/device-files.ts";
import { finite } from "#shared/readers.ts";
import type { TaskCenterTask } from "#shared/transfer/task-center.ts";
import type { LocalTask } from "#src/services/local-server/domains/tasks.ts";
import { pathName } from "#src/utils/device-files/paths.ts";

/** A transfer, or something that the device does with its files by itself. */
export type CenterTask = Omit<TaskCenterTask, "type"> & {
  type: TaskCenterTask["type"] | "task";
  localTaskType?: number;
  sourcePaths?: string[];
  /** The page carries it, and can only go on or give up. */
  ofPage?: true;
};
export type CenterTab = CenterTask["type"];

const ENDED: ReadonlySet<string> = new Set(["completed", "failed", "partial_failed", "cancelled"]);
export const hasEnded = ({ status }: Pick<CenterTask, "status">): boolean => ENDED.has(status);

const statuses: Record<number, CenterTask["status"]> = {
  [LocalTaskStatus.Init]: "running",
  [LocalTaskStatus.Doing]: "running",
  [LocalTaskStatus.Pause]: "paused",
  [LocalTaskStatus.Fail]: "failed",
  [LocalTaskStatus.Cancel]: "cancelled",
  [LocalTaskStatus.Finish]: "completed",
  [LocalTaskStatus.FinishJump]: "completed",
};
export const localStatusToTaskStatus = (status: number): CenterTask["status"] => statuses[status] ?? "queued";

/** Numbers of a record that the device may leave out. */
const numbersOf = (task: LocalTask) => (name: string) => finite(task[name]) ?? 0;

export function progressOfLocalTask(task: LocalTask): number {
  const number = numbersOf(task);
  const share = (done: string, all: string) => Math.min(100, Math.round((number(done) * 100) / number(all)));
  if (number("total_size") > 0) return share("complete_size", "total_size");
  if (number("file_count") > 0) return share("complete_file_count", "file_count");
  return localStatusToTaskStatus(task.status) === "completed" ? 100 : 0;
}

export function localTaskToCenterTask(task: LocalTask, deviceSn: string): CenterTask {
  const number = numbersOf(task);
  const id = String(task.id);
  const title = task.name || task.target_path || id;
  const status = localStatusToTaskStatus(task.status);
  const progress = progressOfLocalTask(task);
  const errors = {
    ...(number("error_code") && { errorCode: String(number("error_code")) }),
    ...(task.error_msg && { errorMessage: task.error_msg }),
  };
  const { length: chosen, 0: path = task.target_path } = task.source_paths;
  return {
    id,
    type: "task",
    localTaskType: task.type,
    title,
    deviceSn,
    targetPath: task.target_path,
    ...(chosen > 0 && { sourcePaths: [...task.source_paths] }),
    // Devices name a task after the first thing that it is about.
    ...(chosen > 1 && title === pathName(path) && { chosenCount: chosen }),
    conflictPolicy: "keep_both",
    status,
    progress,
    totalBytes: number("total_size"),
    transferredBytes: number("complete_size"),
    ...(number("speed") > 0 && { speedBytesPerSec: number("speed") }),
    createdAt: number("created_at") * 1000,
    updatedAt: number("updated_at") * 1000,
    ...(number("finished_at") && { completedAt: number("finished_at") * 1000 }),
    ...errors,
    children: [
      {
        id: `${id}-summary`,
        name: title,
        path,
        size: number("total_size"),
        progress,
        status: status === "partial_failed" ? "failed" : status,
        ...errors,
      },
    ],
    childrenTotal: 1,
    childrenTruncated: false,
  };
}

/** The list after a change. Only what has changed is another record. */
export function withChange(
  tasks: readonly CenterTask[],
  { changed, removed }: { changed: readonly CenterTask[]; removed: readonly string[] },
): CenterTask[] {
  const newer = new Map(changed.map((task) => [task.id, task]));
  const gone = new Set(removed);
  const kept = tasks.flatMap((task) => {
    const next = newer.get(task.id);
    newer.delete(task.id);
    return gone.has(task.id) ? [] : [next ?? task];
  });
  if (!newer.size) return kept;
  return [...newer.values(), ...kept].toSorted((a, b) => b.createdAt - a.createdAt);
}
