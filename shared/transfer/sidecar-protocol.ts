import { SAME_NAME_MODES } from "../device-files.ts";
import { transferAccount } from "./account.ts";
import { count, filledText, flag, finite, list, oneOf, optional, or, record, text, type ReadBy } from "../readers.ts";

/** How the host and the process that moves bytes speak with each other: one JSON object on each line. */

export const SIDECAR_STATUS = {
  Init: "init",
  Doing: "doing",
  Finish: "finish",
  Fail: "fail",
  Cancel: "cancel",
  Pause: "pause",
} as const;
export type SidecarStatus = (typeof SIDECAR_STATUS)[keyof typeof SIDECAR_STATUS];

const terminal: ReadonlySet<string> = new Set([SIDECAR_STATUS.Finish, SIDECAR_STATUS.Fail, SIDECAR_STATUS.Cancel]);
export const isTerminal = (status: string): boolean => terminal.has(status);
/** No byte of the task moves, and none will by itself. */
export const isAtRest = (status: string): boolean => isTerminal(status) || status === SIDECAR_STATUS.Pause;

export const conflictPolicy = oneOf("keep_both", "overwrite", "skip");
export type ConflictPolicy = ReadBy<typeof conflictPolicy>;

export const modeOf = (policy: ConflictPolicy | undefined): number => SAME_NAME_MODES[policy ?? "keep_both"];
export function policyOf(mode: number): ConflictPolicy {
  if (mode === SAME_NAME_MODES.overwrite) return "overwrite";
  return mode === SAME_NAME_MODES.skip ? "skip" : "keep_both";
}

export const SIDECAR_FEATURES = {
  route: "task.route.v1",
  bridgeRoute: "task.route.bridge",
  fileRoute: "file.route.v1",
  clientRef: "upload.clientRef",
  serverPath: "task.files.serverPath",
  outcome: "task.files.outcome",
  entries: "upload.entries",
  entryModes: "upload.entries.mode",
  manyEntries: "upload.entries.unbounded",
  taskKey: "upload.entries.taskKey",
  growing: "upload.entries.growing",
  finish: "upload.finish",
  sealed: "task.sealed",
} as const;

/** How the references of tasks begin that belong to more than the task center. */
export const CLIENT_REFS = {
  meeting: "meeting-audio:",
  album: "album-upload:",
  contextImport: "context-import:",
} as const;

export const RPC_ERROR = {
  noTask: -32_001,
  wrongState: -32_002,
  noRoute: -32_002,
  noMethod: -32_601,
  badParams: -32_602,
} as const;

/** A task's report names at most this many of its files; all of them are read in pages. */
export const NAMES_IN_VIEW = 50;

/** Of a download with more sources the folders are named that hold them. */
export const MOST_SOURCE_PATHS = 20;

/** Which device a task transfers with, and where its interface is reached. */
export const taskRoute = record({
  deviceSn: filledText(64),
  origin: filledText(512),
  apiPrefix: oneOf("", "/bridge"),
});
export type TaskRoute = ReadBy<typeof taskRoute>;

/** How a file stands by itself, whatever its task does. */
const fileState = oneOf("waiting", "done", "failed", "skipped");

const size = or(finite, 0);
const names = or(list(text(8192), NAMES_IN_VIEW), []);

/** One task as the sidecar reports it. */
export const sidecarTaskView = record({
  id: filledText(128),
  kind: or(text(32), "upload"),
  name: or(text(8192), ""),
  /** How many things were chosen for it, where that is known; a folder with all its files is one. */
  chosen: or(count, 0),
  status: or(text(32), ""),
  mode: or(finite, SAME_NAME_MODES.keep_both),
  targetPath: or(text(8192), ""),
  localDir: or(text(32_768), ""),
  fileCount: or(count, 0),
  completeFileCount: or(count, 0),
  currentIndex: or(count, 0),
  totalSize: size,
  completeSize: size,
  skipCount: or(count, 0),
  speed: size,
  createdAt: size,
  updatedAt: size,
  finishedAt: size,
  errorCode: or(text(256), ""),
  errorPath: or(text(32_768), ""),
  retryCount: or(count, 0),
  /** A task that rests for any other reason goes on by itself. */
  pausedByUser: or(flag, false),
  fileNames: names,
  fileSizes: or(list(finite, NAMES_IN_VIEW), []),
  fileLocals: names,
  fileSkips: or(list(flag, NAMES_IN_VIEW), []),
  fileStates: or(list(fileState, NAMES_IN_VIEW), []),
  /** Other sidecars don't keep one. */
  account: optional(transferAccount),
  expanding: or(flag, false),
  clientRef: or(text(8192), ""),
  /** The account that began it, where that is known. */
  owner: or(text(768), ""),
  /** Device paths that hold all sources of a download. */
  sourcePaths: or(list(text(32_768), MOST_SOURCE_PATHS), []),
  route: optional(taskRoute),
});
export type SidecarTaskView = ReadBy<typeof sidecarTaskView>;

/** One file of a task, from a page of its whole list. */
export const sidecarFileRow = record({
  /** Its place in the task, where the list has another order. */
  at: optional(count),
  rel: text(32_768),
  size,
  sent: size,
  local: or(text(32_768), ""),
  done: or(flag, false),
  failed: or(flag, false),
  error: or(text(256), ""),
  skipped: or(flag, false),
  serverPath: or(text(32_768), ""),
  /** A folder that couldn't be opened. */
  isFolder: or(flag, false),
});
export type SidecarFileRow = ReadBy<typeof sidecarFileRow>;
