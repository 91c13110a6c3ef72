import { AGENT_CONTEXT_AGENT_IDS, type AgentContextImportSnapshot, type AgentId } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { hasWork, isActive, parseImportErrorCode } from "#src/utils/agent-context/import-view.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "../connection/index.ts";
import { evaluateAutoBackup, settleAutoBackupSource } from "./backup-decision.ts";
import { cancelOnConnection, connectionFor, prepareOnConnection, startOnConnection } from "./connection.ts";
import { applySnapshot, discard, importEnded } from "./imports.ts";
import { forgetOwed, isOwed, oweBackup } from "./owed-backups.ts";
import { connectedSn, host, isOnConnected, now, set, type SyncFailure } from "./state.ts";

/** Backs up what agents have written, one import at a time and only for the user and device that it began with. */

/** More than these, and the whole folder is looked through. */
const MAX_ACTIVITY_PATHS = 200;

/** What is to be looked at of an agent; null stands for everything. */
const queue = new Map<AgentId, ReadonlySet<string> | null>();
/** Rises whenever something is switched off: what began before may not go on. */
const generations: Record<AgentId, number> = { codex: 0, claude_code: 0 };
/** The import that runs without the user having asked for it. */
let running: { agent: AgentId; importId?: string } | undefined;

export function isSyncing(agent: AgentId): boolean {
  const { autoBackup, syncSettings } = now();
  return autoBackup?.enabled === true && syncSettings?.connected[agent] === true;
}

const showQueue = () => set({ queued: [...queue.keys(), ...(running ? [running.agent] : [])] });

export function setFailure(agent: AgentId, failure: SyncFailure | undefined): void {
  set(({ failures }) => ({ failures: { ...failures, [agent]: failure } }));
}

/** Backs up one agent, or all that are connected. Whoever asks while it waits only widens what is looked at. */
export function syncNow(agent?: AgentId, paths?: readonly string[]): void {
  for (const one of agent ? [agent] : AGENT_CONTEXT_AGENT_IDS) {
    if (!isSyncing(one)) continue;
    if (connectedSn() === undefined) {
      setFailure(one, { code: "NOT_CONNECTED" });
      oweBackup(one, useConnectionStore.getState().targetSn);
      continue;
    }
    enqueue(one, paths?.length ? paths : null);
  }
  showQueue();
  void pumpSyncQueue();
}

/** What was wanted while this device was away begins now. */
export function syncWhatIsOwed(): void {
  for (const agent of AGENT_CONTEXT_AGENT_IDS)
    if (isOwed(agent, connectedSn())) {
      setFailure(agent, undefined);
      syncNow(agent);
    }
}

function enqueue(agent: AgentId, paths: Iterable<string> | null): void {
  const before = queue.get(agent);
  const wanted = paths && before !== null ? new Set([...(before ?? []), ...paths]) : null;
  queue.set(agent, wanted && wanted.size <= MAX_ACTIVITY_PATHS ? wanted : null);
}

/** Nothing of it begins any more. What runs is left to the host, which lets it rest until the same user is back. */
export function clearQueue(agents: readonly AgentId[] = AGENT_CONTEXT_AGENT_IDS): void {
  for (const agent of agents) {
    generations[agent]++;
    queue.delete(agent);
  }
  showQueue();
}

/** Nothing of it begins any more, and what runs ends. A plan isn't left behind. */
export async function stopSync(agents: readonly AgentId[]): Promise<void> {
  clearQueue(agents);
  for (const agent of agents) {
    setFailure(agent, undefined);
    forgetOwed(agent);
  }
  const { imports, autoBackup } = now();
  const own = new Set(autoBackup?.sources.map(({ pendingImportId }) => pendingImportId));
  const isStopped = (one: AgentContextImportSnapshot) =>
    agents.includes(one.agent) &&
    (isActive(one) || (one.status === "interrupted" && !one.settled)) &&
    (own.has(one.importId) || one.importId === running?.importId || (running?.agent === one.agent && isActive(one)));
  for (const one of imports.filter(isStopped)) {
    const ended = await cancelOnConnection(one.importId).catch(() => undefined);
    if (ended) applySnapshot(ended);
  }
}

let isPumping = false;
async function pumpSyncQueue(): Promise<void> {
  if (isPumping) return;
  isPumping = true;
  try {
    for (const [agent, paths] of queue) {
      const { wizard, imports, purging } = now();
      // It goes on when the wizard closes, an import ends or the device is back.
      if (wizard.open || purging || connectedSn() === undefined || imports.some(isActive)) return;
      queue.delete(agent);
      if (!isSyncing(agent)) continue;
      running = { agent };
      showQueue();
      const isBusy = await syncOne(agent, paths);
      running = undefined;
      // Another import was quicker. This one has its turn when that has ended.
      if (isBusy) enqueue(agent, paths);
      showQueue();
      if (isBusy) return;
    }
  } finally {
    running = undefined;
    isPumping = false;
    showQueue();
  }
}
export const goOnWithQueue = (): void => void (queue.size && pumpSyncQueue());

class Stopped extends Error {}

/** True when the host has something else to do. */
async function syncOne(agent: AgentId, paths: ReadonlySet<string> | null): Promise<boolean> {
  const [sn, ownerSub, generation] = [connectedSn(), tokenStorage.getUserSub(), generations[agent]];
  const { isOver } = standingNow(
    () => snMatches(sn, connectedSn()) && generation === generations[agent] && isSyncing(agent),
  );
  const assertScope = () => {
    if (isOver()) throw new Stopped();
  };
  let importId: string | undefined;
  try {
    const plan = await prepareOnConnection({ agent, paths: paths ? [...paths] : undefined, assertScope });
    ({ importId } = plan);
    running = { agent, importId };
    applySnapshot(plan);
    if (plan.status !== "awaiting_confirm") return false;
    if (!hasWork(plan)) {
      await dropPlan(importId);
      set(({ checkedAt }) => ({ checkedAt: { ...checkedAt, [agent]: Date.now() } }));
      setFailure(agent, undefined);
      forgetOwed(agent);
      return false;
    }
    assertScope();
    await noteAttempt(plan, ownerSub);
    const over = ended(importId);
    applySnapshot(await startOnConnection(plan, now().syncSettings?.conflictPolicy, assertScope));
    setFailure(agent, undefined);
    forgetOwed(agent);
    if (isOver()) await (isSyncing(agent) ? rest(importId) : stopSync([agent]));
    await over;
    return false;
  } catch (error) {
    const isStopped = error instanceof Stopped;
    const code = parseImportErrorCode(error);
    if (importId !== undefined) await dropPlan(importId);
    if (isStopped || isOver()) return false;
    if (code === "IMPORT_IN_PROGRESS") return true;
    console.warn("[agent-context-auto-backup] a backup couldn't begin:", code);
    const known = now().imports.find((one) => one.agent === agent && isOnConnected(one))?.error;
    setFailure(agent, { code, ...(known?.code === code && { path: known.path, errno: known.errno }) });
    return false;
  } finally {
    await settleRuns();
  }
}

/** It goes on once its user is back at its device. */
async function rest(importId: string): Promise<void> {
  const resting = await host()?.suspend?.(importId);
  if (resting) applySnapshot(resting);
}

const dropPlan = async (importId: string) => {
  const ended = await cancelOnConnection(importId).catch(() => undefined);
  if (ended?.status === "cancelled") await discard(importId).catch(() => {});
};

const ended = (importId: string) =>
  new Promise<void>((resolve) => {
    const off = importEnded.add((one) => {
      if (one.importId !== importId) return;
      off();
      resolve();
    });
  });

async function noteAttempt({ importId, sourceId, deviceSn }: AgentContextImportSnapshot, ownerSub?: string) {
  const known = now().autoBackup?.sources.find(
    (entry) => entry.sourceId === sourceId && snMatches(entry.deviceSn, deviceSn),
  );
  const { removedAt: _, ...before } = known ?? { lastBackupAt: null, consecutiveFailures: 0 };
  const entry = { ...before, sourceId, deviceSn, lastAttemptAt: Date.now(), pendingImportId: importId };
  await save({ ...entry, ...(ownerSub && { ownerSub }) });
}

type Entry = NonNullable<ReturnType<typeof now>["autoBackup"]>["sources"][number];
async function save(entry: Entry): Promise<void> {
  const autoBackup = await host()?.saveAutoBackupSource?.(entry);
  // The switches may have been pressed meanwhile; theirs is the newer word.
  if (autoBackup)
    set(({ autoBackup: before }) => ({ autoBackup: { ...(before ?? autoBackup), sources: autoBackup.sources } }));
}

/** Writes down how automatic runs have ended. */
export async function settleRuns(): Promise<void> {
  const { autoBackup, imports } = now();
  for (const entry of autoBackup?.sources ?? []) {
    const settled = settleAutoBackupSource(entry, imports, Date.now());
    if (settled !== entry) await save(settled).catch(() => {});
  }
}

/** What is due, also when nothing was heard of the agents' folders. */
export async function runAutoBackupTick(): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client || running) return;
  if (queue.size) return goOnWithQueue();
  await goOnWithInterrupted();
  await settleRuns();
  const { autoBackup, syncSettings, imports, wizard } = now();
  // While something else goes on, the device needn't be asked.
  if (!autoBackup?.enabled || wizard.open || imports.some(isActive)) return;
  const { sources } = await client.listContextImportSources();
  const decision = evaluateAutoBackup({
    enabled: autoBackup.enabled,
    deviceSn: connectedSn() ?? null,
    consentGranted: (await host()?.getConsent?.())?.status === "granted",
    imports,
    wizardOpen: wizard.open,
    sources,
    localSourceIds: autoBackup.localSourceIds,
    agentEnabled: {
      codex: syncSettings?.connected.codex === true,
      claude_code: syncSettings?.connected.claude_code === true,
    },
    states: autoBackup.sources,
    now: Date.now(),
  });
  if (decision.kind === "run") syncNow(decision.candidate.agent);
}

/** A backup that a crash or another device has cut goes on, for the account that had begun it. */
export async function goOnWithInterrupted(): Promise<void> {
  const { imports, autoBackup, wizard } = now();
  const ownerSub = tokenStorage.getUserSub();
  if (wizard.busy || imports.some(isActive) || ownerSub === undefined) return;
  const entryOf = (one: AgentContextImportSnapshot) =>
    autoBackup?.sources.find(({ pendingImportId }) => pendingImportId === one.importId);
  const isDue = (one: AgentContextImportSnapshot) => {
    if (one.status !== "interrupted" || one.settled || one.cancelRequested || !isOnConnected(one)) return false;
    const entry = entryOf(one);
    if (entry) return entry.ownerSub === ownerSub && isSyncing(one.agent);
    return one.error?.code === "DEVICE_SWITCHED";
  };
  const [one] = imports.filter(isDue).toSorted((a, b) => b.updatedAt - a.updatedAt);
  if (!one) return;
  try {
    const connection = await connectionFor(one);
    const going = await host()?.continue?.({ ...connection, importId: one.importId, isAutomatic: true });
    if (going) applySnapshot(going);
  } catch (error) {
    console.warn("[agent-context-import] continuing an import failed:", parseImportErrorCode(error));
  }
}
