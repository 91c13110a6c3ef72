import {
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
  localTransportFailureKind,
} from "#src/services/local-server/index.ts";

/** The device went on working when nobody waited any longer. */
export class SnapshotTaskWaitTimeoutError extends Error {
  override readonly name = "SnapshotTaskWaitTimeoutError";
  readonly taskId: string;
  readonly limitMs: number;

  constructor(taskId: string, limitMs: number) {
    super(`snapshot task ${taskId} has no result after ${limitMs} ms`);
    this.taskId = taskId;
    this.limitMs = limitMs;
  }
}

/** It never reached the device. */
export class SnapshotRestoreNotStartedError extends Error {
  override readonly name = "SnapshotRestoreNotStartedError";
}

export type UnconfirmedReason = "timeout" | "connection" | "unknown";

/** Nobody here knows whether it happened. */
export class SnapshotRestoreResultUnconfirmedError extends Error {
  override readonly name = "SnapshotRestoreResultUnconfirmedError";
  readonly reason: UnconfirmedReason;
  /** The device had taken the order. */
  readonly taskId: string | undefined;

  constructor(reason: UnconfirmedReason, taskId?: string, cause?: unknown) {
    super(`the result of the restore is unknown: ${reason}`, { cause });
    this.reason = reason;
    this.taskId = taskId;
  }
}

export class SnapshotRestoreTaskFailedError extends Error {
  override readonly name = "SnapshotRestoreTaskFailedError";
  readonly code: unknown;

  constructor(message: string, code?: unknown) {
    super(message);
    this.code = code;
  }
}

const LOCKED: ReadonlySet<unknown> = new Set([62_041]);
const BUSY: ReadonlySet<unknown> = new Set([62_042, 62_016]);
const saysTimeout = (message: string) => /timeout|timed out/i.test(message);

export type SnapshotErrorCategory = "network" | "locked" | "busy" | "unknown";

export function classifySnapshotError(error: unknown): { category: SnapshotErrorCategory; code?: number | string } {
  if (!(error instanceof LocalServerError)) {
    const isNetwork = error instanceof Error && /network|timeout|timed out|abort|failed to fetch/i.test(error.message);
    return { category: isNetwork ? "network" : "unknown" };
  }
  const { code } = error;
  return { category: LOCKED.has(Number(code)) ? "locked" : BUSY.has(Number(code)) ? "busy" : "unknown", code };
}

/** Why nobody knows whether the device did it; null when it is certain that it didn't. */
export function snapshotRequestUnconfirmedReason(error: unknown): UnconfirmedReason | null {
  if (error instanceof SnapshotTaskWaitTimeoutError) return "timeout";
  if (error instanceof LocalServerError) return null;
  const kind = localTransportFailureKind(error);
  if (kind) return kind === "offline" ? "connection" : "timeout";
  const isNetwork = classifySnapshotError(error).category === "network";
  const byWords = () => (saysTimeout((error as Error).message) ? "timeout" : "connection");
  if (error instanceof LocalTransportError)
    return error.transportCode === "unknown" && isNetwork ? byWords() : "unknown";
  if (error instanceof LocalHttpError) {
    const { httpStatus: status } = error;
    if (status === 0) return "connection";
    if (status === 408 || status === 504) return "timeout";
    return status >= 500 ? "unknown" : null;
  }
  if (error instanceof Error && error.name === "TimeoutError") return "timeout";
  return isNetwork ? byWords() : null;
}

export function snapshotRestoreUnconfirmedReason(error: unknown): UnconfirmedReason | null {
  if (error instanceof SnapshotRestoreResultUnconfirmedError) return error.reason;
  if (error instanceof SnapshotRestoreNotStartedError || error instanceof SnapshotRestoreTaskFailedError) return null;
  return snapshotRequestUnconfirmedReason(error);
}

export const neverReachedDevice = (error: unknown): boolean =>
  error instanceof LocalTransportError && !error.requestMayHaveReachedServer;

/** Waits so long and no longer. What was asked goes on, and is asked once. */
export function waitForSnapshotResponse<T>(response: Promise<T>, timeoutMs: number, timeoutError: Error): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(timeoutError), Math.max(0, timeoutMs));
    response.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
