import {
  CLIENT_REFS,
  policyOf,
  SIDECAR_STATUS,
  type SidecarStatus,
  type SidecarTaskView,
} from "#shared/transfer/sidecar-protocol.ts";
import type { TransferAccount } from "#shared/transfer/account.ts";
import type { TaskCenterSubtask, TaskCenterTask, TaskStatus } from "#shared/transfer/task-center.ts";
import { type Direction, mapSidecarError, type TaskError } from "./task-errors.ts";

/** What a task still owes once its bytes have moved: a place in an album, another name. */
export type SidecarTaskFollowUp = {
  state: "pending" | "done" | "failed";
  title?: string;
  /** By the file's place in the task. */
  files?: Record<number, { name?: string; localPath?: string; failed?: true }>;
  errorCode?: string;
  errorMessage?: string;
};

const { Init, Doing, Finish, Fail, Cancel, Pause } = SIDECAR_STATUS;
const statuses: Record<SidecarStatus, Exclude<TaskStatus, "partial_failed">> = {
  [Init]: "queued",
  [Doing]: "running",
  [Finish]: "completed",
  [Fail]: "failed",
  [Cancel]: "cancelled",
  [Pause]: "paused",
};
type Shown = (typeof statuses)[SidecarStatus];
const shownStatus = (status: string): Shown => statuses[status as SidecarStatus] ?? "queued";

export const directionOf = ({ kind }: Pick<SidecarTaskView, "kind">): Direction =>
  kind === "download" ? "download" : "upload";

/** Paths of its device that the task writes or reads. */
export const devicePathsOf = ({ sourcePaths, targetPath }: SidecarTaskView): readonly string[] =>
  sourcePaths.length ? sourcePaths : [targetPath];

export const percentOf = (done: number, total: number, most: number): number =>
  total > 0 ? Math.min(most, Math.max(0, Math.round((done * 100) / total))) : 0;

/** For a sidecar that doesn't tell: the files before the current one have ended, it is as its task is, the others wait. */
function childStatusAt(index: number, current: number, status: Shown): Shown {
  if (status === "completed" || index < current) return "completed";
  if (index > current) return status === "cancelled" ? status : "queued";
  return status;
}

export type TaskFacts = { view: SidecarTaskView; status: Shown; error: TaskError };
export function factsOf(view: SidecarTaskView): TaskFacts {
  return { view, status: shownStatus(view.status), error: mapSidecarError(view.errorCode, directionOf(view)) };
}

type FileFacts = {
  rel: string;
  size: number;
  sent?: number | undefined;
  local?: string;
  done?: boolean;
  failed?: boolean;
  error?: string;
  skipped?: boolean;
  isFolder?: boolean;
};

function childStatus({ view, status }: TaskFacts, index: number, { failed, error, done, sent = 0 }: FileFacts): Shown {
  if (failed || error) return "failed";
  if (done) return "completed";
  if (!view.account) return childStatusAt(index, view.currentIndex, status);
  if (status === "cancelled") return status;
  return status === "running" && sent > 0 ? status : "queued";
}

export function sidecarChildAt(facts: TaskFacts, index: number, file: FileFacts): TaskCenterSubtask {
  const { view, error } = facts;
  const own = mapSidecarError(file.error ?? "", directionOf(view));
  const failure = own.code ? own : error;
  const shown = childStatus(facts, index, file);
  const isMoving = ["running", "paused"].includes(shown);
  // A file has everything only when the sidecar says that it has ended.
  const progress = shown === "completed" ? 100 : isMoving ? percentOf(file.sent ?? 0, file.size, 99) : 0;
  return {
    id: `${view.id}-${index}`,
    name: file.rel,
    path: file.rel,
    ...(file.local && { localPath: file.local }),
    size: file.size,
    progress,
    status: shown,
    ...(shown === "failed" && failure.code && { errorCode: failure.code }),
    ...(shown === "failed" && failure.message && { errorMessage: failure.message }),
    ...(file.skipped && { skipped: true as const }),
    ...(file.isFolder && { isFolder: true as const }),
  };
}

/** The files that the task's report names. */
export function sidecarChildren(facts: TaskFacts): TaskCenterSubtask[] {
  const { fileNames, fileSizes, fileLocals, fileSkips, fileStates, currentIndex, completeSize } = facts.view;
  const before = fileSizes.slice(0, currentIndex).reduce((sum, size) => sum + size, 0);
  return fileNames.map((rel, index) =>
    sidecarChildAt(facts, index, {
      rel,
      size: fileSizes[index] ?? 0,
      local: fileLocals[index] ?? "",
      skipped: fileSkips[index] ?? false,
      done: ["done", "skipped"].includes(fileStates[index] ?? ""),
      failed: fileStates[index] === "failed",
      sent: index === currentIndex ? completeSize - before : undefined,
    }),
  );
}

function progressOf({ view, status }: TaskFacts): number {
  if (status === "completed") return 100;
  return view.totalSize > 0
    ? percentOf(view.completeSize, view.totalSize, 99)
    : percentOf(view.completeFileCount, view.fileCount, 99);
}

/** What has become of its files, with the errors as everybody else calls them. A sidecar that doesn't tell is guessed at. */
function accountOf({ view, status }: TaskFacts): TransferAccount {
  const { account, fileCount, completeFileCount, skipCount, expanding } = view;
  if (account) {
    const named = (error: string) => mapSidecarError(error, directionOf(view)).code ?? "";
    return { ...account, failures: account.failures.map((one) => ({ ...one, error: named(one.error) })) };
  }
  const missing = Math.max(0, fileCount - completeFileCount);
  const failed = status === "failed" ? Math.min(1, missing) : 0;
  const present = Math.min(skipCount, completeFileCount);
  return {
    wanted: fileCount,
    arrived: Math.min(completeFileCount, fileCount) - present,
    present,
    failed,
    left: missing - failed,
    closedFolders: 0,
    isOpen: expanding,
    failures: [],
    links: 0,
    linkNames: [],
  };
}

/** Another sidecar, or an earlier one, doesn't say how many they were. */
const chosenOf = ({ chosen, name, fileNames, fileCount }: SidecarTaskView) =>
  chosen || (fileNames[0] === name ? fileCount : 1);

/** A task of the sidecar as everybody else knows it. */
export function sidecarTaskToCenter(view: SidecarTaskView, deviceSn?: string): TaskCenterTask {
  const facts = factsOf(view);
  const { status, error } = facts;
  const children = sidecarChildren(facts);
  const type = directionOf(view);
  const errorPath = view.errorPath || children.find((child) => child.status === "failed")?.name;
  const isRunning = status === "running" && Number.isFinite(view.speed) && view.speed > 0;
  return {
    id: view.id,
    type,
    title: view.name || view.targetPath || view.id,
    ...(chosenOf(view) > 1 && { chosenCount: chosenOf(view) }),
    ...(deviceSn && { deviceSn }),
    targetPath: view.targetPath,
    ...(type === "download" && view.localDir && { localPath: view.localDir }),
    conflictPolicy: policyOf(view.mode),
    status,
    progress: progressOf(facts),
    totalBytes: view.totalSize,
    transferredBytes: view.completeSize,
    ...(view.skipCount > 0 && { skippedCount: view.skipCount }),
    ...(isRunning && { speedBytesPerSec: view.speed }),
    createdAt: view.createdAt,
    updatedAt: view.updatedAt,
    ...(view.finishedAt && { completedAt: view.finishedAt }),
    ...(error.code && { errorCode: error.code }),
    ...(error.message && { errorMessage: error.message }),
    ...(type === "upload" && status === "failed" && errorPath && { errorPath }),
    ...(view.clientRef.startsWith(CLIENT_REFS.contextImport) && { ofImport: true as const }),
    children,
    childrenTotal: view.fileCount,
    childrenTruncated: children.length < view.fileCount,
    account: accountOf(facts),
  };
}

/** The row with what the follow-up knows better. */
export function followUpChild(
  child: TaskCenterSubtask,
  index: number,
  isFinished: boolean,
  followUp: SidecarTaskFollowUp | undefined,
): TaskCenterSubtask {
  const file = followUp?.files?.[index];
  if (!followUp || !file) return child;
  const named = { ...child, name: file.name ?? child.name };
  if (!isFinished || followUp.state === "pending") return named;
  return {
    ...named,
    ...(file.localPath && { localPath: file.localPath }),
    ...(file.failed && { status: "failed" as const, ...errorOf(followUp) }),
  };
}

const errorOf = ({ errorCode, errorMessage }: SidecarTaskFollowUp) => ({
  ...(errorCode && { errorCode }),
  ...(errorMessage && { errorMessage }),
});

/** A task has ended only when it owes nothing any more. */
export function applyTaskFollowUp(
  task: TaskCenterTask,
  isFinished: boolean,
  followUp: SidecarTaskFollowUp | undefined,
): TaskCenterTask {
  if (!followUp) return task;
  const children = task.children.map((child, index) => followUpChild(child, index, isFinished, followUp));
  const named = { ...task, title: followUp.title || task.title, children };
  if (!isFinished || followUp.state === "done") return named;
  if (followUp.state === "failed") return { ...named, status: "failed", ...errorOf(followUp) };
  const { completedAt: _, ...unfinished } = named;
  return { ...unfinished, status: "running", progress: Math.min(99, task.progress) };
}
