import {
  count,
  filledText,
  finite,
  flag,
  list,
  nullable,
  oneOf,
  optional,
  or,
  record,
  text,
  type ReadBy,
  wordOf,
} from "./readers.ts";

/** What host and pages tell each other of the coding agents on this computer and of their sessions' way to a device. */

export const AGENT_CONTEXT_AGENT_IDS = ["codex", "claude_code"] as const;
export type AgentId = (typeof AGENT_CONTEXT_AGENT_IDS)[number];
export const agentId = oneOf(...AGENT_CONTEXT_AGENT_IDS);

export const importId = filledText(128);
const words = text(8192);
const path = text(32_768);
const number = or(finite, 0);
const mostShown = 20;

/** What becomes of files that the device has with another content. */
export const conflictChoice = oneOf("overwrite", "keep_both", "skip");
export type ConflictChoice = ReadBy<typeof conflictChoice>;

export const importStatus = wordOf(
  "scanning",
  "awaiting_confirm",
  "importing",
  "interrupted",
  "completed",
  "partial",
  "failed",
  "cancelled",
);

export const importCounts = record({
  new: number,
  changed: number,
  conflict: number,
  unchanged: number,
  excluded: number,
});
export const importFailure = record({ rel: path, code: text(256) });
export const importProblem = record({
  code: text(256),
  message: or(words, ""),
  path: optional(path),
  errno: optional(text(64)),
});

/** An import as pages see it. It never holds the plan. */
export const agentContextImport = record({
  importId,
  sourceId: words,
  agent: agentId,
  deviceSn: text(64),
  deviceName: or(words, ""),
  targetPath: words,
  agentDir: words,
  status: importStatus,
  planTotal: number,
  planBytes: number,
  counts: importCounts,
  conflictChoice: or(nullable(conflictChoice), null),
  conflictSamples: or(list(path, mostShown), []),
  progress: record({ done: number, failed: number, skipped: number, bytesDone: number }),
  recentFailures: or(list(importFailure, mostShown), []),
  activeTaskId: or(nullable(text(128)), null),
  engine: or(nullable(text(32)), null),
  cancelRequested: or(flag, false),
  error: or(nullable(importProblem), null),
  warnings: or(list(importProblem, mostShown), []),
  createdAt: number,
  updatedAt: number,
  finishedAt: or(nullable(finite), null),
  /** Only while its files are looked for. */
  scannedFiles: optional(count),
  /** Nothing is left open, neither on the device nor with the transfers. */
  settled: optional(flag),
});
export type AgentContextImportSnapshot = ReadBy<typeof agentContextImport>;

/** The device that the page works with, and the right to use it. */
export const importConnection = record({
  baseUrl: filledText(2048),
  deviceSn: filledText(64),
  accessToken: filledText(8192),
});
export type ImportConnection = ReadBy<typeof importConnection>;

/** Whether the agents' folders may be read. */
export const importConsent = record({
  status: or(oneOf("granted", "unknown"), "unknown" as const),
  updatedAt: or(nullable(finite), null),
});
export type ImportConsent = ReadBy<typeof importConsent>;

const perAgent = <T>(value: (input: unknown) => T | undefined) => record({ codex: value, claude_code: value });

/** How the automatic backup of one source to one device is getting on. */
export const autoBackupSource = record({
  sourceId: filledText(256),
  deviceSn: filledText(64),
  lastAttemptAt: or(nullable(finite), null),
  lastBackupAt: or(nullable(finite), null),
  consecutiveFailures: number,
  pendingImportId: or(nullable(importId), null),
  /** The user has removed the source from that device. */
  removedAt: optional(finite),
  ownerSub: optional(filledText(255)),
});
export type AutoBackupSourceEntry = ReadBy<typeof autoBackupSource>;

export const autoBackupView = record({
  enabled: flag,
  syncConfigured: flag,
  agentEnabled: perAgent(flag),
  /** How this computer's sources are called on every device. */
  localSourceIds: perAgent(text(256)),
  legacySourceIds: perAgent(text(256)),
  localDeviceKey: text(256),
  sources: or(list(autoBackupSource), []),
});
export type AutoBackupView = ReadBy<typeof autoBackupView>;

export const syncConflictPolicy = oneOf("overwrite", "keep_both");
const someAgents = <T>(value: (input: unknown) => T | undefined) =>
  record({ codex: optional(value), claude_code: optional(value) });

const purgeMarker = record({ deviceSn: text(64), sourceId: text(256), agent: agentId, agentDir: words });
export type PurgeMarker = ReadBy<typeof purgeMarker>;
const noFlags: Partial<Record<AgentId, boolean>> = {};
const noPaths: Partial<Record<AgentId, string>> = {};
/** What the user has chosen for the footprints of their agents. */
export const agentContextSyncSettings = record({
  connected: or(someAgents(flag), noFlags),
  homes: or(someAgents(filledText(32_768)), noPaths),
  excludedProjects: or(list(filledText(32_768)), []),
  conflictPolicy: or(syncConflictPolicy, "overwrite" as const),
  /** Excluded projects whose sessions are still to go from these devices. */
  removals: or(list(record({ deviceSn: text(64), projects: list(filledText(32_768)) })), []),
  /** What has been begun to be deleted from a device, and isn't gone for certain. */
  purging: or(list(purgeMarker), []),
});
export type AgentContextSyncSettings = ReadBy<typeof agentContextSyncSettings>;

export const agentProbe = record({
  deviceName: words,
  osUser: words,
  agents: list(
    record({
      agent: agentId,
      installed: flag,
      state: wordOf("ready", "not_installed", "missing", "no_permission"),
      roots: list(record({ kind: text(64), path, exists: flag, readable: flag })),
    }),
  ),
});
export type AgentProbe = ReadBy<typeof agentProbe>;

const failure = { code: text(256), path: optional(path), errno: optional(text(64)) };
export const agentFound = record({
  agent: agentId,
  detected: flag,
  dataDir: record({ displayPath: path, custom: flag }),
  counts: optional(record({ sessions: number, projects: optional(finite), capped: optional(flag) })),
  version: optional(text(64)),
  failure: optional(record(failure)),
});
export const agentDetection = record({ agents: list(agentFound) });
export type AgentDetection = ReadBy<typeof agentDetection>;
export type AgentFound = ReadBy<typeof agentFound>;

export const sourceSummary = record({
  sourceId: words,
  agent: agentId,
  deviceSn: text(64),
  targetPath: words,
  agentDir: words,
  lastImportAt: finite,
  lastStatus: importStatus,
});
