import { hereOf, isPartly, missingOf, MOST_NAMED, NOT_IN_ALBUM } from "#shared/transfer/account.ts";
import type { TFunction } from "i18next";
import { LocalTaskType } from "#shared/device-files.ts";
import type { CenterTask } from "#src/stores/task-center/index.ts";
import { PAGE_RELOADED } from "#src/stores/task-center/page-uploads.ts";
import { taskPrimaryPathTarget } from "#src/utils/device-files/path-targets.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { TASK_CENTER_RESTART_REQUIRED_CODE } from "#src/utils/task-center-errors/index.ts";
import type { PlaceWords } from "./place-words.ts";
import { withCommas } from "#src/utils/with-commas.ts";

type T = TFunction<"transfer">;

/** Codes that say the same to the user. */
const REASONS: Record<string, string> = {
  FILE_SOURCE_LOST: "SOURCE_LOST",
  FILE_SOURCE_CHANGED: "SOURCE_CHANGED",
  SOURCE_EMPTY: "SOURCE_EMPTY",
  SOURCE_PERM: "SOURCE_PERM",
  SOURCE_UNREADABLE: "SOURCE_UNREADABLE",
  TARGET_TAKEN: "TARGET_TAKEN",
  TARGET_GONE: "TARGET_GONE",
  TARGET_HELD: "TARGET_HELD",
  NETWORK_ERROR: "NETWORK",
  UNAUTHORIZED: "SESSION",
  NO_SESSION: "SESSION",
  DEVICE_SPACE_NOT_ENOUGH: "NO_ROOM",
  FILE_PERMISSION_DENIED: "NOT_ALLOWED",
  FILE_OPERATION_NOT_PERMITTED: "NOT_ALLOWED",
  FILE_PATH_NOT_ALLOW: "NOT_ALLOWED",
  FILE_TARGET_DIR_MISSING: "TARGET_MISSING",
  FILE_TARGET_LOST: "TARGET_MISSING",
  FILE_INVALID_NAME: "NAME",
  FILE_NAME_TOO_LONG: "NAME",
  FILE_TOO_LARGE: "TOO_LARGE",
  FILE_READ_ONLY_FS: "READ_ONLY",
  MEETING_AUDIO_TOO_LONG: "RECORDING_TOO_LONG",
  DOWNLOAD_RENAME_FAILED: "RENAME",
  [NOT_IN_ALBUM]: "ALBUM",
  // A device has only numbers for what went wrong with its own work.
  60_001: "SOURCE_LOST",
  60_004: "TARGET_MISSING",
  60_010: "NOT_ALLOWED",
  60_016: "NOT_ALLOWED",
  60_017: "NOT_ALLOWED",
  60_018: "NOT_ALLOWED",
  62_001: "NOT_ALLOWED",
  62_002: "SOURCE_LOST",
  62_013: "NOT_ALLOWED",
  62_017: "TARGET_TAKEN",
  62_022: "NAME",
  62_027: "TOO_LARGE",
  62_028: "NO_ROOM",
  62_030: "READ_ONLY",
  62_036: "NAME",
  62_122: "NO_ROOM",
  64_003: "NOT_ALLOWED",
};
/** These mean something else on the way here than on the way there. */
const TWO_SIDED = new Set(["SOURCE_LOST", "NO_ROOM", "NOT_ALLOWED"]);

/** With these one file is to blame, and not the device or the way there. */
const OF_ONE_FILE = /^(?:SOURCE_|TARGET_HELD$|NAME$|TOO_LARGE$)/;
/** On Windows a path has other signs between its names; elsewhere those may be part of one. */
const nameAt = (path: string) => path.split(/^(?:[A-Za-z]:|\\\\)/.test(path) ? "\\" : "/").at(-1);

/** Another try makes the folder anew. */
export const isTargetMissing = ({ type, errorCode = "" }: { type: string; errorCode?: string | undefined }): boolean =>
  type === "upload" && REASONS[errorCode] === "TARGET_MISSING";

/** Why it failed, in the user's words: never a code, nor a text in a language that isn't the interface's. */
export function failureReason(code: string | undefined, type: CenterTask["type"], t: T): string {
  if (code === TASK_CENTER_RESTART_REQUIRED_CODE) return t("restartRequired");
  const isServer = code?.startsWith("HTTP_5") || code === "HTTP_429" || code === "HTTP_408";
  const reason = isServer ? "NETWORK" : (REASONS[code ?? ""] ?? "other");
  if (isTargetMissing({ type, errorCode: code })) return t("reason.TARGET_AGAIN");
  // What the device works on by itself lies where a download comes from, and goes where an upload does.
  const side = type === "download" || (type === "task" && reason === "SOURCE_LOST") ? "download" : "upload";
  return t(`reason.${TWO_SIDED.has(reason) ? `${reason}_${side}` : reason}` as "reason.other");
}

const isFullySkipped = ({ account, status }: CenterTask) =>
  status === "completed" && account !== undefined && account.wanted > 0 && account.present === account.wanted;

export function taskAutoRetryText({ autoRetry }: CenterTask, t: T, now?: number): string | undefined {
  if (!autoRetry) return undefined;
  const { state, attempt: n, maxAttempts: max, nextRetryAt } = autoRetry;
  if (state !== "backoff") return t(`autoRetry.${state}`);
  if (now === undefined || nextRetryAt === undefined) return t("autoRetry.backoff", { n, max });
  const seconds = Math.max(1, Math.ceil((nextRetryAt - now) / 1000));
  return t("autoRetry.countdown", { n, max, seconds });
}

function movedText({ transferredBytes, totalBytes, speedBytesPerSec }: CenterTask, t: T): string {
  const moved = { done: formatBytes(transferredBytes), total: formatBytes(totalBytes) };
  return speedBytesPerSec === undefined
    ? t("moved", moved)
    : t("movedFast", { ...moved, speed: formatBytes(Math.round(speedBytesPerSec)) });
}

/** Several things that were chosen one by one; a folder is one thing. */
export const isOfSeveral = ({ chosenCount = 1 }: CenterTask): boolean => chosenCount > 1;

/** Names the first of several, and how many more there are. */
export const taskTitle = ({ title, chosenCount = 1 }: CenterTask, t: T): string =>
  chosenCount > 1 ? withCommas([title, t("more", { count: chosenCount - 1 })]) : title;

const OPERATIONS: Partial<Record<number, "copy" | "move" | "compress" | "unpack">> = {
  [LocalTaskType.Copy]: "copy",
  [LocalTaskType.Move]: "move",
  [LocalTaskType.Compress]: "compress",
  [LocalTaskType.Decompress]: "unpack",
};

/** What the device does with its files, or has done: "Moving to “Trips”", "Moved to “Trips”". */
function operationText(task: CenterTask, t: T, words: PlaceWords): string | undefined {
  const { localTaskType = 0, status } = task;
  const operation = OPERATIONS[localTaskType];
  if (!operation || !["running", "completed"].includes(status)) return undefined;
  const place = taskPrimaryPathTarget(task, ...words)
    ?.displayPath.split("/")
    .at(-1);
  const how = status === "running" ? "doing" : "did";
  return place ? t(`${how}To.${operation}`, { place }) : t(`${how}.${operation}`);
}

/** Whether its files themselves are to blame, each by its own. */
const isOfFiles = ({ errorCode = "" }: CenterTask) => OF_ONE_FILE.test(REASONS[errorCode] ?? "");

/** What is in the way of all, for those who see beside it which files have arrived. */
export function endReason(task: CenterTask, t: T): string | undefined {
  if (task.status === "cancelled") return t("status.cancelled");
  return isFailure(task) && !isOfFiles(task) ? failureReason(task.errorCode, task.type, t) : undefined;
}

/** Why it failed, and how many are missing; of a few that failed by themselves, which. */
function failureText(task: CenterTask, t: T): string {
  const { account, type, errorCode } = task;
  if (errorCode === PAGE_RELOADED) {
    const names = task.children.map(({ name }) => name);
    const more = names.length - MOST_NAMED;
    const named = more > 0 ? [...names.slice(0, MOST_NAMED), t("more", { count: more })] : names;
    return t("chooseAgain", { names: withCommas(named, "names") });
  }
  const reason = failureReason(errorCode, type, t);
  if (!account || account.wanted + account.closedFolders < 2) return reason;
  const { wanted: total, closedFolders, failures, isOpen } = account;
  const count = missingOf(account);
  const names = withCommas(
    failures.map(({ name }) => nameAt(name) ?? name),
    "names",
  );
  if (count === 0) return closedFolders ? t("closedFolders", { count: closedFolders, names }) : reason;
  // Nobody knows how many there would have been.
  if (isOpen) return withCommas([reason, t("arrivedSome", { count: hereOf(account) })]);
  if (!isOfFiles(task)) return t("missingFiles", { reason, count, total });
  return count === 1 && !closedFolders
    ? t("failedFile", { name: names, reason })
    : t("missingNamed", { count, total, names });
}

function cancelledText({ account }: CenterTask, t: T): string {
  const here = account ? hereOf(account) : 0;
  if (!account || here === 0 || account.wanted < 2) return t("status.cancelled");
  const arrived = account.isOpen ? t("arrivedSome", { count: here }) : t("arrivedOf", { here, total: account.wanted });
  return withCommas([t("status.cancelled"), arrived]);
}

function doneText({ account, childrenTotal, totalBytes }: CenterTask, t: T): string {
  const { wanted = childrenTotal, arrived = wanted, present = 0, links = 0 } = account ?? {};
  const size = formatBytes(totalBytes);
  const facts =
    wanted === 1 ? [size] : [t("files", { count: arrived }), present ? t("present", { count: present }) : size];
  return withCommas(links ? [...facts, t("links", { count: links })] : facts);
}

/** What trying again would bring: the others, where some are there already. */
export function retryText({ account, type, errorCode }: CenterTask, t: T): string {
  const isKnown = isPartly(account) && !account.isOpen && !account.closedFolders && type !== "task";
  if (!isKnown || errorCode === TASK_CENTER_RESTART_REQUIRED_CODE) return t("act.retry");
  return t(`others.${type}`, { count: missingOf(account) });
}

/** The line below a task's name. */
export function taskLine(task: CenterTask, t: T, words: PlaceWords, now?: number): string {
  const { status, totalBytes, progress } = task;
  if (task.albumAttaching) return t("status.adding");
  const waiting = taskAutoRetryText(task, t, now);
  if (waiting) return waiting;
  if (isFullySkipped(task)) return t("status.skipped");
  const operation = operationText(task, t, words);
  if (operation) {
    const amount = status === "running" ? movedText(task, t) : formatBytes(totalBytes);
    return totalBytes > 0 ? withCommas([operation, amount]) : operation;
  }
  if (status === "running" && totalBytes > 0) return movedText(task, t);
  if (status === "paused") return t("status.paused", { percent: progress });
  if (isFailure(task)) return failureText(task, t);
  if (status === "cancelled") return cancelledText(task, t);
  return status === "completed" ? doneText(task, t) : t(`status.${status}`);
}

export const isFailure = ({ status }: CenterTask): boolean => status === "failed" || status === "partial_failed";
