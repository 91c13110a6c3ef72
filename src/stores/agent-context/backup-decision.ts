import type { AgentContextImportSnapshot, AgentId, AutoBackupSourceEntry } from "#shared/agent-context.ts";
import { AGENT_CONTEXT_AGENT_IDS } from "#shared/agent-context.ts";
import type { ContextImportSource } from "#shared/context-import.ts";
import { snMatches } from "#shared/device-serial.ts";
import { isActive, isPausedBySwitch, latestSnapshotForSource } from "#src/utils/agent-context/import-view.ts";

/** When this computer's sessions are backed up without anybody asking for it. */

export type BackupInput = {
  enabled: boolean;
  deviceSn: string | null;
  consentGranted: boolean;
  imports: readonly AgentContextImportSnapshot[];
  wizardOpen: boolean;
  /** What the device keeps, of this and other computers. */
  sources: readonly ContextImportSource[];
  localSourceIds: Readonly<Record<AgentId, string>>;
  agentEnabled: Readonly<Partial<Record<AgentId, boolean>>>;
  states: readonly AutoBackupSourceEntry[];
  now: number;
  cooldownMs?: number;
};
export type SourceReason =
  | "source_missing"
  | "never_imported"
  | "awaiting_confirm"
  | "needs_attention"
  | "server_running"
  | "pending"
  | "paused"
  | "cooldown"
  | "source_removed";
export type AutoBackupCandidate = {
  sourceId: string;
  source: ContextImportSource | null;
  agent: AgentId;
  firstBackup: boolean;
  lastActivityAt: number;
};
export type AutoBackupDecision =
  | { kind: "run"; candidate: AutoBackupCandidate }
  | { kind: "skip"; reason: string; sources: { sourceId: string; reason: SourceReason }[] };

const COOLDOWN_MS = 600_000;
/** After so many failures in a row only the user can begin again. */
const MOST_FAILURES = 3;

export function autoBackupGlobalSkipReason(input: BackupInput): string | null {
  if (!input.enabled) return "disabled";
  if (input.deviceSn === null) return "not_connected";
  if (!input.consentGranted) return "no_consent";
  if (input.imports.some(isActive)) return "import_active";
  return input.wizardOpen ? "wizard_open" : null;
}

type Known = {
  source: ContextImportSource | null;
  snapshot: AgentContextImportSnapshot | null;
  entry: AutoBackupSourceEntry | undefined;
  backedUpBefore: boolean;
};

export function sourceSkipReason(
  { source, snapshot, entry, backedUpBefore }: Known,
  now: number,
  cooldownMs = COOLDOWN_MS,
): SourceReason | Pick<AutoBackupCandidate, "firstBackup" | "lastActivityAt"> {
  if (source?.status === "missing") return "source_missing";
  const wasImported =
    (source?.last_import_at ?? 0) > 0 || snapshot?.status === "completed" || snapshot?.status === "partial";
  if (!wasImported && !backedUpBefore) return "never_imported";
  if (snapshot?.status === "awaiting_confirm") return "awaiting_confirm";
  if (snapshot?.status === "unknown" || (snapshot?.status === "interrupted" && !snapshot.settled))
    return "needs_attention";
  if (source?.last_status === "running" && !snapshot) return "server_running";
  if (entry?.pendingImportId) return "pending";
  if ((entry?.consecutiveFailures ?? 0) >= MOST_FAILURES) return "paused";
  const times = [(source?.last_import_at ?? 0) * 1000, entry?.lastAttemptAt, entry?.lastBackupAt, snapshot?.finishedAt];
  // The clock of the device, or this one before it was set back, may be hours ahead; nothing waits for that.
  const lastActivityAt = Math.max(0, ...times.map((time) => time ?? 0).filter((time) => time <= now));
  return now - lastActivityAt < cooldownMs ? "cooldown" : { firstBackup: !wasImported, lastActivityAt };
}

/** Chooses the source that has waited longest. Nothing is brought back that the user has removed from a device. */
export function evaluateAutoBackup(input: BackupInput): AutoBackupDecision {
  const reason = autoBackupGlobalSkipReason(input);
  if (reason !== null) return { kind: "skip", reason, sources: [] };
  const { imports, sources, states, deviceSn, now, cooldownMs } = input;
  const blocked: { sourceId: string; reason: SourceReason }[] = [];
  const found: AutoBackupCandidate[] = [];
  for (const agent of AGENT_CONTEXT_AGENT_IDS) {
    const sourceId = input.localSourceIds[agent];
    if (!sourceId || input.agentEnabled[agent] === false) continue;
    const source = sources.find(({ source_id }) => source_id === sourceId) ?? null;
    const snapshot = latestSnapshotForSource(imports, sourceId, deviceSn);
    const own = states.filter((state) => state.sourceId === sourceId);
    const entry = own.find((state) => snMatches(state.deviceSn, deviceSn));
    const backedUpBefore = own.some(({ lastBackupAt }) => lastBackupAt) || imports.some(isBackupOf(sourceId));
    if (!source) {
      if (!backedUpBefore) continue;
      const wasThere = snapshot !== null || Boolean(entry?.removedAt ?? entry?.lastBackupAt);
      if (wasThere) {
        blocked.push({ sourceId, reason: "source_removed" });
        continue;
      }
    }
    const verdict = sourceSkipReason({ source, snapshot, entry, backedUpBefore }, now, cooldownMs);
    if (typeof verdict === "string") blocked.push({ sourceId, reason: verdict });
    else found.push({ sourceId, source, agent, ...verdict });
  }
  const [candidate] = found.toSorted(
    (a, b) => a.lastActivityAt - b.lastActivityAt || (a.sourceId < b.sourceId ? -1 : 1),
  );
  if (candidate) return { kind: "run", candidate };
  return { kind: "skip", reason: blocked.length ? "sources_blocked" : "no_source", sources: blocked };
}

const isBackupOf = (sourceId: string) => (one: AgentContextImportSnapshot) =>
  one.sourceId === sourceId && one.status === "completed";

/** Notes how an automatic run has ended. Answers the same entry when there is nothing new. */
export function settleAutoBackupSource(
  entry: AutoBackupSourceEntry,
  imports: readonly AgentContextImportSnapshot[],
  now: number,
): AutoBackupSourceEntry {
  const { pendingImportId, ownerSub: _, ...plain } = entry;
  const run = imports.find(({ importId }) => importId === pendingImportId);
  const over = { ...plain, pendingImportId: null };
  if (pendingImportId !== null) {
    if (run?.status === "completed") return { ...over, consecutiveFailures: 0, lastBackupAt: run.finishedAt ?? now };
    if (!run || run.status === "cancelled" || run.status === "unknown") return over;
    const isOver = !isActive(run) && run.status !== "awaiting_confirm" && !isPausedBySwitch(run);
    return isOver ? { ...over, consecutiveFailures: entry.consecutiveFailures + 1 } : entry;
  }
  const isMended = imports.some(
    (one) =>
      isBackupOf(entry.sourceId)(one) &&
      snMatches(one.deviceSn, entry.deviceSn) &&
      (one.finishedAt ?? 0) > (entry.lastAttemptAt ?? 0),
  );
  return entry.consecutiveFailures > 0 && isMended ? { ...entry, consecutiveFailures: 0 } : entry;
}
