import {
  count,
  flag,
  isOneOf,
  isRecord,
  oneOf,
  optional,
  type ReadBy,
  record,
  text,
  time,
  whole,
  within,
} from "../readers.ts";
import { LOCAL_FILE_ERROR_CODES } from "./local-file-codes.ts";

const syncStage = oneOf("authorization", "connection", "export", "manifest", "local", "verify", "upload", "exclusions");
export type SyncStage = ReadBy<typeof syncStage>;

/** How a copy of the days to the device has ended. */
export const syncResult = record({
  ok: flag,
  uploadedFiles: count,
  /** Higher is newer; clocks can't tell. */
  sequence: optional(count),
  completedAt: time,
  error: optional(text(100)),
  stage: optional(syncStage),
  httpStatus: optional(within(100, 599)),
});
export type SyncResult = ReadBy<typeof syncResult>;

const KNOWN = [
  "manifest-unavailable",
  "manifest-invalid",
  "manifest-size-limit",
  "sync-identity-invalid",
  "local-file-failed",
  ...LOCAL_FILE_ERROR_CODES,
  "export-missing",
  "export-failed",
  "export-size-limit",
  "export-event-limit",
  "export-cancelled",
  "daily-trace-conditions-required",
  "daily-trace-source-conflict",
  "daily-trace-name-limit",
  "remote-verification-failed",
  "network-unavailable",
  "dav-disabled-by-user",
  "cloud-dav-unavailable",
  "peer-id-unavailable",
  "sync-cancelled",
  "dav-credential-required",
  "dav-credential-limit",
  "dav-credential-auth",
  "dav-credential-unavailable",
  "dav-credential-timeout",
  "dav-credential-request-failed",
  "waiting-for-backup-device",
] as const;
const STATUS = /^HTTP ([1-5]\d{2})$/;

export function errorStage(error: string): SyncStage | undefined {
  if (error.startsWith("dav-credential") || error === "dav-disabled-by-user") return "authorization";
  if (error.startsWith("export-")) return "export";
  if (error.startsWith("manifest-")) return "manifest";
  if (error === "local-file-failed" || isOneOf(LOCAL_FILE_ERROR_CODES, error)) return "local";
  if (error === "remote-verification-failed") return "verify";
  return ["cloud-dav-unavailable", "peer-id-unavailable"].includes(error) ? "connection" : undefined;
}

/** Only known words pass: what an error says by itself can hold paths, addresses and captured text. */
export function normalizeSyncResult(raw: unknown, completedAt: number): SyncResult {
  const given = isRecord(raw) ? raw : {};
  const ended = {
    uploadedFiles: count(given["uploadedFiles"]) ?? 0,
    ...((whole(given["sequence"]) ?? 0) > 0 && { sequence: given["sequence"] as number }),
    completedAt: time(given["completedAt"]) ?? completedAt,
  };
  if (given["ok"] === true) return { ok: true, ...ended };
  const told = given["error"];
  const error = isOneOf(KNOWN, told) || STATUS.test(String(told)) ? String(told) : "sync-unknown";
  const httpStatus = within(100, 599)(given["httpStatus"] ?? Number(STATUS.exec(error)?.[1]));
  const stage = syncStage(given["stage"]) ?? errorStage(error);
  return { ok: false, ...ended, error, ...(stage && { stage }), ...(httpStatus && { httpStatus }) };
}

/** The result to show after another one came; an older one never takes its place. */
export function mergeSyncResult(previous: SyncResult | null, incoming: unknown, now: number): SyncResult | null {
  if (isRecord(incoming) && incoming["skipped"] === true) return previous;
  const next = normalizeSyncResult(incoming, now);
  if (previous?.sequence && next.sequence && previous.sequence >= next.sequence) return previous;
  return next.sequence || !previous?.sequence ? next : { ...next, sequence: previous.sequence };
}

const UNITS = { seconds: 1000, minutes: 60_000, hours: 3_600_000 };
export const syncInterval = record({ value: whole, unit: oneOf("seconds", "minutes", "hours") });
export type SyncInterval = ReadBy<typeof syncInterval>;
export const DEFAULT_SYNC_INTERVAL: Readonly<SyncInterval> = { value: 30, unit: "minutes" };

/** From ten seconds to a day; null for anything else. */
export function syncIntervalMs(raw: unknown): number | null {
  const setting = syncInterval(raw);
  const ms = setting ? setting.value * UNITS[setting.unit] : 0;
  return ms >= 10_000 && ms <= 86_400_000 ? ms : null;
}
export const readSyncInterval = (raw: unknown): SyncInterval | undefined =>
  syncIntervalMs(raw) === null ? undefined : syncInterval(raw);
