import type { AgentContextImportSnapshot, AgentId, AutoBackupView } from "#shared/agent-context.ts";
import type { ContextImportSource } from "#shared/context-import.ts";
import type { AgentContextState, SyncFailure } from "#src/stores/agent-context/state.ts";
import {
  importErrorMessageKey,
  importProgressView,
  latestSnapshotForSource,
  scannedCount,
} from "#src/utils/agent-context/import-view.ts";

/** How the backup of an agent is getting on. */
export type SourceFailure = SyncFailure & { failedFiles?: number };
export type SourceRowStatus =
  | { kind: "off" | "stopping" | "waiting" | "idle" }
  | { kind: "scanning"; found: number }
  | { kind: "syncing"; done: number; total: number }
  | { kind: "failed"; failure: SourceFailure }
  | { kind: "upToDate"; at: number | null };

type Input = {
  syncing: boolean;
  queued: boolean;
  failure: SyncFailure | undefined;
  /** When it was found to have nothing new. */
  checkedAt: number | undefined;
  snapshot: AgentContextImportSnapshot | null;
};

export function sourceRowStatus({ syncing, queued, failure, checkedAt = 0, snapshot }: Input): SourceRowStatus {
  if (snapshot?.cancelRequested && snapshot.status !== "cancelled") return { kind: "stopping" };
  if (!syncing) return { kind: "off" };
  if (snapshot?.status === "scanning" || snapshot?.status === "awaiting_confirm")
    return { kind: "scanning", found: scannedCount(snapshot) };
  if (snapshot?.status === "importing") {
    const { settled: done, total } = importProgressView(snapshot);
    return { kind: "syncing", done, total };
  }
  if (queued) return { kind: "waiting" };
  if (failure) return { kind: "failed", failure };
  const endedAt = snapshot?.finishedAt ?? snapshot?.updatedAt ?? 0;
  if (!snapshot || checkedAt > endedAt) return checkedAt ? { kind: "upToDate", at: checkedAt } : { kind: "idle" };
  if (snapshot.status === "completed") return { kind: "upToDate", at: snapshot.finishedAt };
  if (snapshot.status === "cancelled") return { kind: "idle" };
  const { error, progress, status } = snapshot;
  if (error?.code === "DEVICE_SWITCHED") return { kind: "waiting" };
  const why = { code: error?.code ?? status.toUpperCase(), path: error?.path, errno: error?.errno };
  return { kind: "failed", failure: { ...why, ...(status === "partial" && { failedFiles: progress.failed }) } };
}

/** The status of an agent's own source on the connected device. */
export function statusOf(state: AgentContextState, agent: AgentId, deviceSn: string | null): SourceRowStatus {
  const { autoBackup, syncSettings, imports, queued, failures, checkedAt } = state;
  const sourceId = autoBackup?.localSourceIds[agent];
  return sourceRowStatus({
    syncing: autoBackup?.enabled === true && syncSettings?.connected[agent] === true,
    queued: queued.includes(agent),
    failure: failures[agent],
    checkedAt: checkedAt[agent],
    snapshot: sourceId === undefined ? null : latestSnapshotForSource(imports, sourceId, deviceSn),
  });
}

/** How far all agents that are backed up now have come together. */
export function footprintsProgress(statuses: readonly SourceRowStatus[]): SourceRowStatus | undefined {
  const syncing = statuses.flatMap((status) => (status.kind === "syncing" ? [status] : []));
  const scanning = statuses.flatMap((status) => (status.kind === "scanning" ? [status] : []));
  const sum = (numbers: readonly number[]) => numbers.reduce((all, one) => all + one, 0);
  if (syncing.length)
    return {
      kind: "syncing",
      done: sum(syncing.map(({ done }) => done)),
      total: sum(syncing.map(({ total }) => total)),
    };
  if (scanning.length) return { kind: "scanning", found: sum(scanning.map(({ found }) => found)) };
  return statuses.some(({ kind }) => kind === "waiting") ? { kind: "waiting" } : undefined;
}

const OF_SOURCE: ReadonlySet<string> = new Set([
  "SOURCE_UNAVAILABLE",
  "FORBIDDEN",
  "NO_PERMISSION",
  "NOT_FOUND",
  "IO_ERROR",
]);

/** What the user reads, and what belongs into it. */
export function sourceFailureText({ code, path, errno = "", failedFiles = 0 }: SourceFailure) {
  if (failedFiles > 0) return { key: "contextImport.syncPage.partial", with: { count: failedFiles } } as const;
  const isDenied = ["EACCES", "EPERM"].includes(errno) || code === "FORBIDDEN" || code === "NO_PERMISSION";
  if (OF_SOURCE.has(code)) {
    if (isDenied)
      return path
        ? ({ key: "contextImport.footprints.failure.noPermission", with: { path } } as const)
        : ({ key: "contextImport.footprints.failure.noPermissionGeneric", with: {} } as const);
    if (!path || errno === "ENOENT" || code === "NOT_FOUND")
      return { key: "contextImport.footprints.failure.notFound", with: {} } as const;
    return { key: "contextImport.footprints.failure.unreadable", with: { path } } as const;
  }
  if (code === "LOCAL_DISK_FULL") return { key: "contextImport.footprints.failure.diskFull", with: {} } as const;
  return { key: importErrorMessageKey(code), with: {} } as const;
}

export function groupDeviceSources(sources: readonly ContextImportSource[], auto: AutoBackupView | null) {
  const own: Partial<Record<AgentId, ContextImportSource>> = {};
  const legacy: ContextImportSource[] = [];
  const remote: ContextImportSource[] = [];
  for (const source of sources) {
    if (source.agent === "unknown") continue;
    if (auto?.localSourceIds[source.agent] === source.source_id) own[source.agent] = source;
    else if (auto && Object.values(auto.legacySourceIds).includes(source.source_id)) legacy.push(source);
    else remote.push(source);
  }
  return { own, legacy, remote };
}
