import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";

/** Imports of agent sessions as screens tell of them. */

/** The code at the beginning of what the host refuses with, whatever the bridge has put before it. */
export function parseImportErrorCode(error: unknown): string {
  const message = typeof error === "string" ? error : error instanceof Error ? error.message : "";
  const own = message.slice(message.lastIndexOf(MARK) + 1 ? message.lastIndexOf(MARK) + MARK.length : 0).trim();
  return /^([A-Z][A-Z\d_]*)(?=:|$)/.exec(own)?.[1] ?? "UNKNOWN";
}
const MARK = "AgentContextError: ";

const ERROR_TEXTS = {
  SOURCE_MISSING: "sourceMissing",
  SOURCE_NOT_FOUND: "sourceNotFound",
  UNSUPPORTED: "unsupported",
  NOT_CONNECTED: "notConnected",
  NETWORK_ERROR: "notConnected",
  SOURCE_UNAVAILABLE: "sourceUnavailable",
  NOT_RESUMABLE: "notResumable",
  IMPORT_IN_PROGRESS: "inProgress",
  DEVICE_MISMATCH: "deviceMismatch",
  SERVER_INVALID: "serverInvalid",
  CONFLICT_CHOICE_REQUIRED: "conflictChoiceRequired",
  TARGET_BUSY: "targetBusy",
  MANIFEST_TOO_LARGE: "manifestTooLarge",
  TRANSFER_ENGINE_UNAVAILABLE: "transferEngineUnavailable",
} as const;
type ErrorCode = keyof typeof ERROR_TEXTS;
type ErrorText = (typeof ERROR_TEXTS)[ErrorCode] | "generic";

export const importErrorMessageKey = (code: string): `contextImport.error.${ErrorText}` =>
  `contextImport.error.${Object.hasOwn(ERROR_TEXTS, code) ? ERROR_TEXTS[code as ErrorCode] : "generic"}`;

const RESULTS = ["completed", "partial", "cancelled", "interrupted", "failed"] as const;
export function importResultTitleKey(status: string) {
  const known = RESULTS.find((one) => one === status);
  return known ? (`contextImport.result.${known}` as const) : "contextLibrary.localContext.status.unknown";
}

export type ImportProgressView = {
  settled: number;
  total: number;
  bytesDone: number;
  totalBytes: number;
  /** From 0 to 100. */
  percent: number;
};

/** Bytes count where there are any; a plan of empty files is told by their number. */
export function importProgressView(one: AgentContextImportSnapshot): ImportProgressView {
  const { done, failed, skipped, bytesDone: bytes } = one.progress;
  const settled = done + failed + skipped;
  const total = one.planTotal;
  const totalBytes = Math.max(0, one.planBytes);
  const bytesDone = Math.min(totalBytes, Math.max(0, bytes));
  let share = one.status === "completed" ? 1 : 0;
  if (totalBytes > 0) share = bytesDone / totalBytes;
  else if (total > 0) share = settled / total;
  return { settled, total, bytesDone, totalBytes, percent: Math.min(100, Math.max(0, Math.round(share * 100))) };
}

export function scannedCount(one: AgentContextImportSnapshot | null): number {
  if (!one) return 0;
  const { new: fresh, changed, conflict, unchanged } = one.counts;
  return one.scannedFiles ?? fresh + changed + conflict + unchanged;
}

export const isActive = ({ status }: AgentContextImportSnapshot): boolean =>
  status === "scanning" || status === "importing";
export const isTerminal = ({ status }: AgentContextImportSnapshot): boolean =>
  ["completed", "partial", "failed", "cancelled", "interrupted"].includes(status);
/** It goes on by itself once the application is back on its device. */
export const isPausedBySwitch = ({ status, error }: AgentContextImportSnapshot): boolean =>
  status === "interrupted" && error?.code === "DEVICE_SWITCHED";
export const hasWork = ({ counts }: AgentContextImportSnapshot): boolean =>
  counts.new + counts.changed + counts.conflict > 0;

/** The same source has imports of its own on each device. One that runs counts before all others. */
export function latestSnapshotForSource(
  imports: readonly AgentContextImportSnapshot[],
  sourceId: string,
  deviceSn: string | null,
): AgentContextImportSnapshot | null {
  let latest: AgentContextImportSnapshot | null = null;
  for (const one of imports) {
    if (one.sourceId !== sourceId || !snMatches(one.deviceSn, deviceSn)) continue;
    const isLater = latest && isActive(one) === isActive(latest) ? one.updatedAt > latest.updatedAt : isActive(one);
    if (!latest || isLater) latest = one;
  }
  return latest;
}
