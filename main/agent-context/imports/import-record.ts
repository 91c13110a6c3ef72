import {
  agentId,
  type AgentContextImportSnapshot,
  conflictChoice,
  importCounts,
  importFailure,
  importId,
  importProblem,
  importStatus,
} from "#shared/agent-context.ts";
import {
  count,
  filledText,
  finite,
  flag,
  list,
  mapped,
  nullable,
  oneOf,
  optional,
  or,
  places,
  plainRecord,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import type { OutcomeMap } from "../device-api/import-plan.ts";

/** All that this computer knows of an import, as it stands on the disk. Its plan lies beside it. */

const words = text(32_768);
const maybe = nullable(filledText(512));

export const importBatch = record({
  index: count,
  /** Each of its files has a mode of its own. */
  mode: or(nullable(oneOf("overwrite", "keep_both")), null),
  /** Its part of the plan; the end isn't in it. */
  start: count,
  end: count,
  fileCount: count,
  bytes: count,
  taskId: or(maybe, null),
  engine: or(nullable(oneOf("sidecar")), null),
  status: oneOf("pending", "running", "uncertain", "sweep_pending", "done", "failed", "cancelled"),
  /** Grows whenever the batch goes under a new reference; an old one is never used again. */
  attempt: count,
  clientRef: or(maybe, null),
  targetDir: or(nullable(words), null),
  autoRetries: optional(count),
  /** Its task lists files that have gone from this computer. */
  rekeyPending: optional(flag),
});
export type ImportBatch = ReadBy<typeof importBatch>;

const observedPair = places(finite, finite);
type Observed = Record<string, [size: number, mtime: number]>;
const observed = mapped(plainRecord, (pairs) => {
  const read: Observed = {};
  for (const [index, pair] of Object.entries(pairs)) {
    const fits = observedPair(pair);
    if (/^\d{1,7}$/.test(index) && fits) read[index] = fits;
  }
  return read;
});
const noneObserved: Observed = {};
const noCounts = { new: 0, changed: 0, conflict: 0, unchanged: 0, excluded: 0 };
const runStatus = oneOf("completed", "partial", "cancelled", "failed");

export const importRecord = record({
  importId,
  sourceId: words,
  agent: agentId,
  /** The account that has begun it. */
  ownerId: or(text(768), ""),
  /** The agent's folder on this computer when it was looked through. */
  home: or(words, ""),
  deviceSn: filledText(64),
  deviceName: or(words, ""),
  baseUrl: words,
  targetPath: or(words, ""),
  agentDir: or(words, ""),
  locationLease: or(nullable(words), null),
  status: mapped(importStatus, (status) => (status === "unknown" ? undefined : status)),
  planTotal: or(count, 0),
  planBytes: or(count, 0),
  chunkOffsets: or(list(count, 1_000_000), []),
  counts: or(importCounts, noCounts),
  conflictSamples: or(list(words, 20), []),
  conflictChoice: or(nullable(conflictChoice), null),
  outcomes: or(text(16_000_000), ""),
  bytesDone: or(count, 0),
  observed: or(observed, noneObserved),
  recentFailures: or(list(importFailure, 20), []),
  warnings: or(list(importProblem, 20), []),
  error: or(nullable(importProblem), null),
  batches: or(list(importBatch, 100_000), []),
  activeBatch: or(nullable(count), null),
  engine: or(nullable(oneOf("sidecar")), null),
  cancelRequested: or(flag, false),
  /** The device may have been asked for a run already. */
  serverImportIntent: or(flag, false),
  /** The run is there, and it expects exactly this plan. */
  serverImportCreated: or(flag, false),
  serverImportId: or(text(256), ""),
  serverFinished: or(flag, false),
  serverRunStatus: or(nullable(text(32)), null),
  /** How it ends once everything is told. */
  pendingFinish: or(nullable(runStatus), null),
  createdAt: finite,
  updatedAt: finite,
  finishedAt: or(nullable(finite), null),
});
export type ImportRecord = ReadBy<typeof importRecord>;
export type RunStatus = ReadBy<typeof runStatus>;

const ENDED: ReadonlySet<string> = new Set(["completed", "partial", "failed", "cancelled"]);
export const isTerminalImport = ({ status }: Pick<ImportRecord, "status">): boolean => ENDED.has(status);
export const isActiveImport = ({ status }: Pick<ImportRecord, "status">): boolean =>
  status === "scanning" || status === "importing";

/** A run of the device exists, or may exist, that nobody has closed. */
export const isRunOpen = (one: ImportRecord): boolean =>
  (one.serverImportIntent || one.serverImportCreated) && !one.serverFinished;
/** Transfers may still do something for these. */
export const unresolvedBatches = ({ batches }: ImportRecord): ImportBatch[] =>
  batches.filter(
    ({ taskId, clientRef, status }) => (taskId ?? clientRef) !== null && status !== "done" && status !== "cancelled",
  );
export const isSettled = (one: ImportRecord): boolean => !isRunOpen(one) && unresolvedBatches(one).length === 0;

/** The import as pages see it, in copies. */
export function snapshotOf(
  one: ImportRecord,
  outcomes: OutcomeMap,
  activeTaskId: string | null,
): AgentContextImportSnapshot {
  const { done, failed, skipped } = outcomes.counts();
  return {
    importId: one.importId,
    sourceId: one.sourceId,
    agent: one.agent,
    deviceSn: one.deviceSn,
    deviceName: one.deviceName,
    targetPath: one.targetPath,
    agentDir: one.agentDir,
    status: one.status,
    planTotal: one.planTotal,
    planBytes: one.planBytes,
    engine: one.engine,
    cancelRequested: one.cancelRequested,
    createdAt: one.createdAt,
    updatedAt: one.updatedAt,
    finishedAt: one.finishedAt,
    conflictChoice: one.conflictChoice,
    counts: { ...one.counts },
    conflictSamples: one.conflictSamples.slice(0, 20),
    progress: { done, failed, skipped, bytesDone: one.bytesDone },
    recentFailures: one.recentFailures.slice(0, 20).map((failure) => ({ ...failure })),
    activeTaskId,
    error: one.error && { ...one.error },
    warnings: one.warnings.slice(0, 20).map((warning) => ({ ...warning })),
  };
}
