import {
  constant,
  count,
  filledText,
  finite,
  flag,
  list,
  oneOf,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "../readers.ts";
import { transferAccount } from "./account.ts";
import { conflictPolicy } from "./sidecar-protocol.ts";

/** What the task center shows of uploads and downloads, whoever moves the bytes. */

const id = filledText(512);
const path = text(32_768);

export const subtaskStatus = oneOf("queued", "running", "paused", "completed", "failed", "cancelled");
export const taskStatus = oneOf("queued", "running", "paused", "completed", "failed", "partial_failed", "cancelled");
export type TaskStatus = ReadBy<typeof taskStatus>;

export const taskCenterSubtask = record({
  id,
  name: path,
  path,
  localPath: optional(path),
  size: optional(finite),
  progress: or(finite, 0),
  status: subtaskStatus,
  errorCode: optional(text(256)),
  errorMessage: optional(text(8192)),
  skipped: optional(constant(true)),
  /** It couldn't be opened, and nobody knows what is in it. */
  isFolder: optional(constant(true)),
});
export type TaskCenterSubtask = ReadBy<typeof taskCenterSubtask>;

/** A failed task that goes on by itself, and what it waits for. */
export const autoRetryNote = record({
  state: oneOf("backoff", "waiting_connection", "retrying"),
  attempt: count,
  maxAttempts: count,
  nextRetryAt: optional(finite),
});
export type AutoRetryNote = ReadBy<typeof autoRetryNote>;

const taskFields = {
  id,
  type: oneOf("upload", "download"),
  title: path,
  /** Of several things that were chosen the title names the first. */
  chosenCount: optional(count),
  deviceSn: optional(text(64)),
  targetPath: path,
  localPath: optional(path),
  conflictPolicy: or(conflictPolicy, "keep_both"),
  status: taskStatus,
  progress: or(finite, 0),
  totalBytes: or(finite, 0),
  transferredBytes: or(finite, 0),
  skippedCount: optional(count),
  speedBytesPerSec: optional(finite),
  createdAt: or(finite, 0),
  updatedAt: or(finite, 0),
  completedAt: optional(finite),
  errorCode: optional(text(256)),
  errorMessage: optional(text(8192)),
  errorPath: optional(path),
  children: or(list(taskCenterSubtask), []),
  childrenTotal: or(count, 0),
  childrenTruncated: or(flag, false),
  /** What has arrived and what hasn't. The rows above can be a part of all. */
  account: optional(transferAccount),
  albumAttaching: optional(constant(true)),
  /** A part of an import, which looks after it: nobody else pauses it. */
  ofImport: optional(constant(true)),
  autoRetry: optional(autoRetryNote),
};
export const taskCenterTask = record(taskFields);
export type TaskCenterTask = ReadBy<typeof taskCenterTask>;

/** A task that has just begun, with the names of files that have no place in it. */
export const queuedUpload = record({ ...taskFields, leftOut: optional(list(path, 200_000)) });
export type QueuedUpload = ReadBy<typeof queuedUpload>;

const counts = {
  runningCount: or(count, 0),
  failedCount: or(count, 0),
  unlistedRunningCount: optional(count),
  updatedAt: or(finite, 0),
};
const MOST_TASKS = 20_000;

export const taskCenterSnapshot = record({
  /** The last change that is in it. */
  revision: or(count, 0),
  tasks: or(list(taskCenterTask, MOST_TASKS), []),
  ...counts,
});
export type TaskCenterSnapshot = ReadBy<typeof taskCenterSnapshot>;

/** What has changed since the report before: thousands of finished tasks stay out of the reports of a running one. */
export const taskCenterChange = record({
  /** Counts the changes of one run of the host. Whoever misses one asks for the whole list again. */
  revision: count,
  changed: or(list(taskCenterTask, MOST_TASKS), []),
  removed: or(list(id, MOST_TASKS), []),
  ...counts,
});
export type TaskCenterChange = ReadBy<typeof taskCenterChange>;
