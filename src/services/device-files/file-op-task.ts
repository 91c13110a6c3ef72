import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import { t } from "#src/i18n/content.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import { tellUser } from "#src/utils/notices.ts";
import { pause } from "#src/utils/pause.ts";
import type { LocalTask } from "../local-server/domains/tasks.ts";
import type { LocalServerClient } from "../local-server/index.ts";
import { isUnclear } from "../local-server/settled.ts";
import { fileErrorMessageForCode, humanizeFileError } from "./file-errors.ts";
import { fileOpStarted } from "./file-op-started.ts";
import { refuseForbidden } from "./place-rights.ts";
import { inPortions } from "./portions.ts";

/** How the task reads in lists. */
export type FileOpDisplay = { name: string; type: string; size?: string | undefined };
export type FileOpOutcome =
  | "done"
  /** The device has left some of the files where they were. */
  | "partly"
  | "failed"
  | "cancelled"
  /** The device doesn't tell what became of it. */
  | "unknown";

type Client = Pick<LocalServerClient, "deviceSn" | "getNasSpaces" | "startTask" | "listTasks">;
type Work = {
  /** The device's API as it is reached now. */
  now: () => Client;
  /** Nobody waits for the end any more. */
  isOver: () => boolean;
};
type Asked = { type: LocalTaskType; paths: readonly string[]; targetDir: string };

const LOOK_EVERY_MS = 1000;
/** A task whose start was never answered isn't there when so many lists didn't have it. */
const LISTS_WITHOUT = 2;
const RECENT = 100;
/** Each is a task of its own in the list of transfers. */
const MOST_IN_TASK = 10_000;

const ENDED: Partial<Record<number, FileOpOutcome>> = {
  [LocalTaskStatus.Finish]: "done",
  [LocalTaskStatus.FinishJump]: "partly",
  [LocalTaskStatus.Fail]: "failed",
  [LocalTaskStatus.Cancel]: "cancelled",
};

const sameTask = ({ type, paths, targetDir }: Asked, task: LocalTask): boolean =>
  task.type === type &&
  normalizeTaskPath(task.target_path) === normalizeTaskPath(targetDir) &&
  task.source_paths.map(normalizeTaskPath).toSorted().join("\n") === paths.map(normalizeTaskPath).toSorted().join("\n");

/** Starts the task once, and finds it again when its answer was lost on the way. */
async function start({ now, isOver }: Work, asked: Asked): Promise<LocalTask | undefined> {
  const known = new Set((await now().listTasks(1, RECENT)).list.map(({ id }) => id));
  try {
    return await now().startTask(asked.type, asked.paths, asked.targetDir);
  } catch (error) {
    if (!isUnclear(error)) throw error;
    console.warn("[files] the start of a task wasn't answered; it is looked for:", error);
  }
  for (let without = 0; without < LISTS_WITHOUT && !isOver();) {
    const tasks = await now()
      .listTasks(1, RECENT)
      .catch(() => undefined);
    const found = tasks?.list.find((task) => !known.has(task.id) && sameTask(asked, task));
    if (found) return found;
    // A device that can't be asked now says nothing about it.
    if (tasks) without++;
    await pause(LOOK_EVERY_MS);
  }
  return undefined;
}

type End = { outcome: FileOpOutcome; errorCode?: unknown };
const UNKNOWN: End = { outcome: "unknown" };

async function end({ now, isOver }: Work, task: LocalTask): Promise<End> {
  let latest: LocalTask | undefined = task;
  while (!isOver()) {
    const outcome = latest && ENDED[latest.status];
    if (outcome) return { outcome, errorCode: latest["error_code"] };
    await pause(LOOK_EVERY_MS);
    const tasks = await now()
      .listTasks(1, RECENT)
      .catch(() => undefined);
    if (!tasks) continue;
    latest = tasks.list.find(({ id }) => id === task.id);
    if (!latest) return UNKNOWN;
  }
  return UNKNOWN;
}

async function begin(work: Work, asked: Asked): Promise<LocalTask | undefined> {
  if (asked.type === LocalTaskType.Move) await refuseForbidden(work.now(), "take", asked.paths);
  await refuseForbidden(work.now(), "put", [asked.targetDir]);
  const task = await start(work, asked);
  if (task) fileOpStarted.tell(work.now().deviceSn);
  return task;
}

/** `left` are those that no task has ended well with. */
type Settled = { outcome: FileOpOutcome; left: readonly string[] };

async function carryOut(work: Work, asked: Asked, name: string, onBegun: () => void): Promise<Settled> {
  const { paths } = asked;
  let left = paths;
  let last: End = UNKNOWN;
  let isPartly = false;
  const isPart = () => left.length < paths.length;
  /** Of a long choice only the rest is meant, by its number. */
  const what = () => (isPart() ? t("content:fileOps.batchName", { count: left.length }) : name);
  const tellFailure = (reason: string | undefined, cause?: unknown) => {
    const failed = t("content:fileOps.failed", { name: what() });
    if (reason || !isPart()) tellUser("error", reason || failed, { cause });
    // The reason doesn't tell how many are left.
    if (isPart()) tellUser("error", failed);
  };
  const carry = async (portion: readonly string[]) => {
    // Whoever presses again once it has begun means another copy.
    const task = await begin(work, { ...asked, paths: portion }).finally(left === paths ? onBegun : undefined);
    last = task ? await end(work, task) : UNKNOWN;
    if (last.outcome !== "done" && last.outcome !== "partly") return false;
    isPartly ||= last.outcome === "partly";
    left = left.slice(portion.length);
    return true;
  };
  try {
    // All that is packed belongs into one archive.
    const size = asked.type === LocalTaskType.Compress ? paths.length : MOST_IN_TASK;
    const { error } = await inPortions(paths, carry, { size, isOver: () => left !== paths && work.isOver() });
    if (error !== undefined) throw error;
  } catch (cause) {
    tellFailure(humanizeFileError(cause, ""), cause);
    return { outcome: "failed", left };
  }
  if (left.length === 0) {
    if (isPartly) tellUser("warning", t("content:fileOps.partly", { name }));
    return { outcome: isPartly ? "partly" : "done", left };
  }
  const { outcome, errorCode } = work.isOver() ? UNKNOWN : last;
  if (outcome === "failed") tellFailure(fileErrorMessageForCode(errorCode));
  if (outcome === "unknown") tellUser("warning", t("content:fileOps.unknown", { name: what() }));
  return { outcome, left };
}

/** What devices are asked for and haven't begun. Whoever presses again has seen nothing happen yet, and means the same. */
const beingAsked = new Map<string, Promise<Settled>>();

/**
 * Lets the device copy, move or pack files by itself, and waits for the end. It goes on without the page, so a lost
 * connection is no failure. The user hears of what went wrong; false then.
 */
export async function runFileOpTask(
  work: Work,
  type: LocalTaskType,
  paths: readonly string[],
  targetDir: string,
  display: FileOpDisplay,
  { onSettled }: { onSettled?: (outcome: FileOpOutcome, left: readonly string[]) => void } = {},
): Promise<boolean> {
  const key = JSON.stringify([work.now().deviceSn, type, paths, targetDir]);
  const ended =
    beingAsked.get(key) ?? carryOut(work, { type, paths, targetDir }, display.name, () => beingAsked.delete(key));
  beingAsked.set(key, ended);
  const { outcome, left } = await ended;
  onSettled?.(outcome, left);
  return outcome === "done" || outcome === "partly";
}
