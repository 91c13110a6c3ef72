import { count, flag, list, nullable, oneOf, optional, type ReadBy, record, text, time } from "../readers.ts";
import { syncInterval, syncResult } from "./sync.ts";
import { CAPTURE_LINES, normalizeCapabilities, normalizeCapture, type CaptureSwitches } from "./capture.ts";

const permission = oneOf("granted", "ungranted", "unknown", "not-applicable");
const permissions = record({
  accessibility: permission,
  screenRecording: permission,
  screenRecordingRecovery: optional(oneOf("checking", "restart-recommended")),
});
export type MemoryRight = "accessibility" | "screenRecording";
export type MemoryPermissions = ReadBy<typeof permissions>;

/** A program of which nothing can be noted, because it doesn't tell others what it shows. */
const silentApp = record({ name: text(1000), program: text(4096), isBrowser: flag });
export type SilentApp = ReadBy<typeof silentApp>;

/** More restarts of the collector than make sense. */
export const PORTABLE_MEMORY_RESTART_LIMIT = "collector-restart-limit";

/** What pages know of the memory. Nothing that was captured, no path and no credential is in it. */
export const portableMemorySnapshot = record({
  /** Undefined while nobody is served. */
  accountId: optional(text(200)),
  enabled: flag,
  privacy: flag,
  status: oneOf("disabled", "degraded", "recording", "paused"),
  capabilities: nullable(normalizeCapabilities),
  degradationReason: optional(oneOf(PORTABLE_MEMORY_RESTART_LIMIT, "journal-queue-full", "journal-not-written")),
  droppedEvents: count,
  todayEventCount: count,
  exportFreshness: oneOf("current", "updating", "failed"),
  exportError: optional(text(100)),
  permissions,
  /** Nothing is noted any more once the last window has been closed. */
  endsWithWindow: optional(flag),
  silentApps: optional(list(silentApp, 10)),
  capture: (value: unknown): CaptureSwitches => normalizeCapture(value),
  backupTargetSn: optional(text(128)),
  syncing: optional(flag),
  lastSyncResult: optional(syncResult),
  lastSyncAt: optional(time),
  syncInterval: optional(syncInterval),
  backupCredentialsRequired: optional(flag),
  /** Something was deleted here that the device may still have. */
  deletionsOwed: optional(list(text())),
});
export type PortableMemorySnapshot = ReadBy<typeof portableMemorySnapshot>;

export const captureLine = oneOf(...CAPTURE_LINES);
