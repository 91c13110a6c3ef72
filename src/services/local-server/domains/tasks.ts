import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import { numeric, list, openRecord, or, text, type ReadBy } from "#shared/readers.ts";
import { call, type CallLimits, domain, path, withQuery } from "../device-call.ts";
import { normalizeNasPath } from "../file-addresses.ts";
import { changedPath } from "./device-paths.ts";
import { numberOrName } from "./readers.ts";

const task = openRecord({
  id: numberOrName,
  name: or(text(4096), ""),
  type: or(numeric, 0),
  status: or(numeric, LocalTaskStatus.Init),
  target_path: or(text(8192), ""),
  source_paths: or(list(text(8192)), []),
  error_msg: or(text(), ""),
});
/** Something that the device does with files by itself, such as copying them. */
export type LocalTask = ReadBy<typeof task>;

const TASKS = "/api/v1/file/tasks";
type TaskId = string | number;

export const createTasksDomain = domain({
  listTasks: (page = 1, pageSize = 50, limits?: CallLimits) =>
    call("GET", withQuery(TASKS, { page, page_size: pageSize }), {
      ...limits,
      reads: openRecord({ list: or(list(task), []) }),
    }),
  startTask: (type: LocalTaskType, paths: readonly string[], targetDir: string) =>
    call("POST", TASKS, {
      body: { type, source_paths: paths.map(changedPath), target_path: normalizeNasPath(targetDir) },
      reads: task,
    }),
  pauseTask: (id: TaskId) => call("POST", TASKS + path`/${id}/pause`),
  resumeTask: (id: TaskId) => call("POST", TASKS + path`/${id}/resume`),
  retryTask: (id: TaskId) => call("POST", TASKS + path`/${id}/retry`),
  cancelTask: (id: TaskId) => call("POST", TASKS + path`/${id}/cancel`),
  removeTask: (id: TaskId) => call("DELETE", TASKS + path`/${id}`),
});
