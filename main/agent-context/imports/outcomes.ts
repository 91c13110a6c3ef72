import { type Outcome, OUTCOMES } from "../device-api/import-plan.ts";
import type { ImportBatch, RunStatus } from "./import-record.ts";
import type { PlannedFile } from "./import-record-store.ts";
import type { LiveImport } from "./live-import.ts";

/** What has become of the files of an import. Everything else is decided by it. */

const MOST_CODES = 5000;
const MOST_SHOWN = 20;
export type BatchFiles = ReadonlyMap<string, PlannedFile>;

export function markOutcome(live: LiveImport, file: PlannedFile, outcome: Exclude<Outcome, 0 | 2>): void {
  const { record, outcomes, failureCodes } = live;
  const before = outcomes.outcome(file.index);
  if (before === outcome) return;
  outcomes.setOutcome(file.index, outcome);
  const change = Number(outcome === OUTCOMES.done) - Number(before === OUTCOMES.done);
  record.bytesDone = Math.max(0, record.bytesDone + change * file.size);
  failureCodes.delete(file.index);
  record.recentFailures = record.recentFailures.filter(({ rel }) => rel !== file.rel);
  record.updatedAt = Date.now();
}

/** What was left out stays so, whatever a transfer says of it. */
export function markFailed(live: LiveImport, file: PlannedFile, code: string): void {
  const { record, outcomes, failureCodes } = live;
  const before = outcomes.outcome(file.index);
  if (before === OUTCOMES.skipped) return;
  const isTracked = failureCodes.has(file.index);
  const shown = record.recentFailures.find(({ rel }) => rel === file.rel);
  if (before === OUTCOMES.failed) {
    if ((failureCodes.get(file.index) ?? shown?.code) === code) return;
    if (!isTracked && !shown && failureCodes.size >= MOST_CODES) return;
  } else if (before === OUTCOMES.done) record.bytesDone = Math.max(0, record.bytesDone - file.size);
  outcomes.setOutcome(file.index, OUTCOMES.failed);
  if (isTracked || failureCodes.size < MOST_CODES) failureCodes.set(file.index, code);
  const others = record.recentFailures.filter(({ rel }) => rel !== file.rel);
  record.recentFailures = [...others, { rel: file.rel, code }].slice(-MOST_SHOWN);
  record.updatedAt = Date.now();
}

export function countOf(live: LiveImport, files: BatchFiles) {
  const found = { pending: 0, done: 0, failed: 0, skipped: 0 };
  const names = ["pending", "done", "failed", "skipped"] as const;
  for (const { index } of files.values()) found[names[live.outcomes.outcome(index)]]++;
  return found;
}

export const isOpen = (live: LiveImport, { index }: PlannedFile): boolean => {
  const outcome = live.outcomes.outcome(index);
  return outcome === OUTCOMES.pending || outcome === OUTCOMES.failed;
};

/** That a transfer has ended says nothing of its files; only what is known of each of them does. */
export function settleCompletedBatch(live: LiveImport, files: BatchFiles, isSwept: boolean): ImportBatch["status"] {
  if (countOf(live, files).pending && !isSwept) return "sweep_pending";
  for (const file of files.values())
    if (live.outcomes.outcome(file.index) === OUTCOMES.pending) markFailed(live, file, "OUTCOME_MISSING");
  return countOf(live, files).failed ? "failed" : "done";
}

export function intendedStatus({ record, outcomes, isCancelling }: LiveImport): RunStatus {
  if (isCancelling || record.cancelRequested) return "cancelled";
  const { done, skipped, failed, pending } = outcomes.counts();
  if (!failed && !pending) return "completed";
  return done || skipped ? "partial" : "failed";
}

export const DEVICE_BUSY_WARNING = "DEVICE_BUSY";
export function dropWarning({ record }: LiveImport, code: string): void {
  record.warnings = record.warnings.filter((warning) => warning.code !== code);
}
export function addWarning(live: LiveImport, code: string, message: string): void {
  dropWarning(live, code);
  live.record.warnings = [...live.record.warnings, { code, message }].slice(-MOST_SHOWN);
}

const TRANSIENT = /^(NETWORK_ERROR|UNAUTHORIZED|NO_SESSION|(HTTP_)?(408|429|5\d\d))$/;
/** These say only that something went wrong, or that nobody knows. */
const UNTOLD: ReadonlySet<string> = new Set(["", "UPLOAD_FAILED", "OUTCOME_MISSING", "UNKNOWN"]);
/** Whether a later try may help; undefined when the code doesn't tell. */
export const isTransientFailure = (code: string): boolean | undefined =>
  UNTOLD.has(code) ? undefined : TRANSIENT.test(code);
