import { setTimeout as pause } from "node:timers/promises";
import { isDiskFull } from "#shared/disk-full.ts";
import { isHeld, onceFree } from "#shared/held-files.ts";

/** Why a file, or the whole task, can't go on. `code` is what the task reports. */
export class Fault extends Error {
  readonly code: string;
  /** It concerns all files of the task: a lost line, a full disk, a refused token. */
  readonly ofAll: boolean;

  constructor(code: string, ofAll = false) {
    super(code);
    this.code = code;
    this.ofAll = ofAll;
  }
}

/** Whoever has stopped a task by this waits for nothing: it goes on later by itself. */
export const AT_ONCE = "AT_ONCE";

/** The connection ended, or the device can't answer now. The same may work in a moment. */
export class LineLost extends Error {
  /** An answer's status, where there was one. */
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

const MOST_CUTS = 5;
const WAITS = [0, 300, 1000, 2000, 4000];

/**
 * Does something over a line that may end at any time. It tries again as long as there is progress, at last five times
 * without any; before each further try it asks where the device is reached now.
 */
export async function overCuts<T>(
  work: () => Promise<T>,
  line: { progress: () => number; renew: (cut: LineLost) => Promise<void>; signal: AbortSignal },
): Promise<T> {
  let reached = line.progress();
  for (let cuts = 1; ; cuts++) {
    try {
      return await work();
    } catch (error) {
      line.signal.throwIfAborted();
      if (!(error instanceof LineLost)) throw error;
      if (line.progress() > reached) cuts = 1;
      reached = Math.max(reached, line.progress());
      if (cuts >= MOST_CUTS) throw new Fault(error.status ? String(error.status) : "NETWORK_ERROR", true);
      await pause(WAITS[cuts] ?? 4000, undefined, { signal: line.signal });
      // Nobody may know a way to a device without power. Where it was is as good a guess as any.
      await line.renew(error).catch(() => {});
    }
  }
}

const LOCKED = new Set(["EACCES", "EPERM", "EROFS"]);
/** Windows knows more reasons than there are codes: a virus scanner holds one file back, or only a cloud has it. */
const OF_ONE_FILE = /^(?:E|UNKNOWN$)/;

/** What a failure of this computer's file system means for a file that is read. */
export function sourceFault(error: unknown): unknown {
  const code = (error as NodeJS.ErrnoException).code ?? "";
  if (["ENOENT", "ENOTDIR"].includes(code)) return new Fault("SOURCE_NOT_FOUND");
  if (LOCKED.has(code)) return new Fault("SOURCE_PERM");
  return OF_ONE_FILE.test(code) && !(error instanceof Fault) ? new Fault("SOURCE_UNREADABLE") : error;
}

/** The same for one that is written. */
export function targetFault(error: unknown): unknown {
  const code = (error as NodeJS.ErrnoException).code ?? "";
  if (isDiskFull(error)) return new Fault("DISK_FULL", true);
  if (LOCKED.has(code)) return new Fault("TARGET_PERM", true);
  if (code === "ENAMETOOLONG") return new Fault("62036");
  if (code === "UNKNOWN" && !(error instanceof Fault)) return new Fault(code);
  if (["EEXIST", "ENOTDIR", "EISDIR"].includes(code)) return new Fault("TARGET_TAKEN");
  return code === "ENOENT" ? new Fault("TARGET_GONE", true) : error;
}

/** Names or removes a file that has come. When another program holds it for too long, that concerns no other file. */
export async function onceLetGo<T>(work: () => Promise<T>, platform: string = process.platform): Promise<T> {
  try {
    return await onceFree(platform, work);
  } catch (error) {
    throw isHeld(error, platform) ? new Fault("TARGET_HELD") : error;
  }
}
