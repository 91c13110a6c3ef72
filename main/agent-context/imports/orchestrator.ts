import type { AgentContextImportSnapshot, AgentId, AutoBackupView, ImportConnection } from "#shared/agent-context.ts";
import { BatchFileWork } from "./batch-files.ts";
import { BatchTransfers } from "./batch-transfers.ts";
import { DeviceRuns } from "./device-run.ts";
import { type CancelRequest, ImportEnding } from "./ending.ts";
import { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import { Planning } from "./planning.ts";
import { RunLoop } from "./run-loop.ts";
import { type ContinueRequest, ImportStarting, type PrepareRequest, type StartRequest } from "./starting.ts";
import type { Surroundings } from "./surroundings.ts";
import { ImportTarget } from "./target.ts";

/** Brings the sessions of this computer's coding agents to devices, one import at a time, and keeps the book of all. */
export class AgentContextOrchestrator {
  readonly #around: Surroundings;
  readonly #registry: ImportRegistry;
  readonly #starting: ImportStarting;
  readonly #ending: ImportEnding;

  constructor(around: Surroundings) {
    this.#around = around;
    const registry = (this.#registry = new ImportRegistry(around));
    const runs = new DeviceRuns(around, registry);
    const transfers = new BatchTransfers(around, registry, runs);
    const loop = new RunLoop(around, { registry, runs, transfers, files: new BatchFileWork(around, registry) });
    const target = new ImportTarget(around, transfers);
    const planning = new Planning(around, registry);
    const ending = (this.#ending = new ImportEnding(around, {
      registry,
      runs,
      transfers,
      launch: (live, api) => this.#starting.launch(live, api, true),
    }));
    this.#starting = new ImportStarting(around, { registry, runs, target, planning, loop, ending });
  }

  prepare = (request: PrepareRequest): Promise<AgentContextImportSnapshot> => this.#starting.prepare(request);
  start = (request: StartRequest): Promise<AgentContextImportSnapshot> => this.#starting.start(request);
  continue = (request: ContinueRequest): Promise<AgentContextImportSnapshot> => this.#starting.continue(request);
  cancel = (request: CancelRequest): Promise<AgentContextImportSnapshot> => this.#ending.cancel(request);
  suspend = (importId: string): Promise<AgentContextImportSnapshot> => this.#ending.suspend(importId);
  recoverOnBoot = (): Promise<void> => this.#ending.recoverOnBoot();
  removeSource = (request: ImportConnection & { sourceId: string }) => this.#ending.removeSource(request);
  resetSource = (request: ImportConnection & { agent: AgentId }) => this.#ending.resetSource(request);

  /** All imports, the newest first, and for each source how its last one went. */
  async list() {
    await this.#registry.ensureLoaded();
    const all = this.#registry.all().toSorted((a, b) => b.record.createdAt - a.record.createdAt);
    const newest = new Map(all.toReversed().map(({ record }) => [record.sourceId, record]));
    const sources = [...newest.values()].map((record) => {
      const { sourceId, agent, deviceSn, targetPath, agentDir, finishedAt, updatedAt, status } = record;
      const last = { lastImportAt: finishedAt ?? updatedAt, lastStatus: status };
      return { sourceId, agent, deviceSn, targetPath, agentDir, ...last };
    });
    return { imports: all.map((live) => this.#registry.snapshot(live)), sources };
  }

  /** Forgets an import that has ended. One that its device still waits for is kept. */
  async remove(importId: string): Promise<boolean> {
    await this.#registry.ensureLoaded();
    const live = this.#registry.all().find(({ record }) => record.importId === importId);
    if (!live || !this.#registry.snapshot(live).settled || live.run || live.starting) return false;
    await this.#registry.remove(importId);
    return true;
  }

  initializeSyncPreferences(preferences: { enabled: boolean; agentEnabled: Record<AgentId, boolean> }): AutoBackupView {
    const { store } = this.#around;
    return store.autoBackupView(store.initializeSyncPreferences(preferences));
  }

  setAgentSyncEnabled(agent: AgentId, enabled: boolean): AutoBackupView {
    const { store } = this.#around;
    return store.autoBackupView(store.setAgentSyncEnabled(agent, enabled));
  }

  /** Another account has signed in, or nobody is: what runs for the one before rests. */
  async leaveAccount(ownerId: string): Promise<void> {
    const isAtRest = ({ record, run, starting }: LiveImport) => !run && !starting && record.status !== "scanning";
    const foreign = this.#registry.all().filter((live) => !isAtRest(live) && live.record.ownerId !== ownerId);
    await Promise.all(foreign.map(({ record }) => this.suspend(record.importId)));
  }

  /** The application ends. Nothing is settled; the next start finds everything as it stands. */
  dispose(): void {
    this.#registry.isDisposed = true;
    for (const live of this.#registry.all()) live.wake();
  }
}
