import type { AgentContextImportSnapshot, AgentId, ImportConnection } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { withinTime } from "#shared/within-time.ts";
import { type ContextImportApi, parseImportEndpoint } from "../device-api/context-import-api.ts";
import { AgentContextError, mapApiError } from "../device-api/import-errors.ts";
import type { BatchTransfers } from "./batch-transfers.ts";
import { type DeviceRuns, interrupt } from "./device-run.ts";
import { isActiveImport, isRunOpen, isTerminalImport, unresolvedBatches } from "./import-record.ts";
import type { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import type { Surroundings } from "./surroundings.ts";

type Parts = {
  registry: ImportRegistry;
  runs: DeviceRuns;
  transfers: BatchTransfers;
  /** Runs an import's loop, which ends it as cancelled. */
  launch: (live: LiveImport, api: ContextImportApi) => void;
};
export type CancelRequest = { importId: string } & Partial<ImportConnection>;
const DEFERRED = "cancel deferred: no credentials to settle the import with the device";

/** Ends imports at any moment, so that no device waits for one for ever. */
export class ImportEnding {
  readonly #around: Surroundings;
  readonly #parts: Parts;

  constructor(around: Surroundings, parts: Parts) {
    this.#around = around;
    this.#parts = parts;
  }

  async cancel({ importId, baseUrl, deviceSn, accessToken }: CancelRequest): Promise<AgentContextImportSnapshot> {
    const { registry } = this.#parts;
    await registry.ensureLoaded();
    const live = registry.get(importId);
    const { record } = live;
    if (deviceSn !== undefined && !snMatches(record.deviceSn, deviceSn))
      throw new AgentContextError("DEVICE_MISMATCH", importId);
    if (baseUrl !== undefined) record.baseUrl = parseImportEndpoint(baseUrl);
    live.token = accessToken ?? live.token;
    if (isActiveImport(record) || live.isContinuing) await this.#stop(live);
    else if (record.status === "awaiting_confirm")
      await this.settleCancelled(live, isRunOpen(record) ? this.#apiOf(live) : undefined);
    else if (record.status !== "completed" && record.status !== "cancelled") await this.#settleOld(live);
    return registry.snapshot(live);
  }

  async #stop(live: LiveImport): Promise<void> {
    const { registry, transfers } = this.#parts;
    const { record } = live;
    live.isCancelling = true;
    live.wake();
    if ((record.status === "importing" || live.isContinuing) && !record.cancelRequested) {
      record.cancelRequested = true;
      await registry.persist(live);
    }
    await this.#waitFor(live.starting);
    if (live.activeTaskId !== null) await transfers.cancel(live.activeTaskId);
    await this.#waitFor(live.run);
  }

  /** An import that rests. Without a way to its device it can only be noted that the user doesn't want it any more. */
  async #settleOld(live: LiveImport): Promise<void> {
    const { record } = live;
    const api = this.#apiOf(live);
    const open = unresolvedBatches(record);
    if (!api && (open.length || isRunOpen(record))) return this.#defer(live);
    if (!api || !open.length) return this.settleCancelled(live, api);
    this.#relaunch(live, api);
    await this.#waitFor(live.run);
  }

  #relaunch(live: LiveImport, api: ContextImportApi): void {
    live.isCancelling = true;
    const { record } = live;
    Object.assign(record, { cancelRequested: true, status: "importing", error: null, finishedAt: null });
    this.#parts.launch(live, api);
  }

  async #defer(live: LiveImport): Promise<void> {
    const { registry, transfers } = this.#parts;
    const { record } = live;
    if (record.status !== "interrupted") interrupt(record, { code: "INTERRUPTED", message: DEFERRED });
    Object.assign(record, { cancelRequested: true, activeBatch: null, finishedAt: null });
    await registry.persist(live);
    await transfers.reachable();
    for (const batch of unresolvedBatches(record)) {
      const task = transfers.find(live, batch);
      if (task) await transfers.cancel(task.id);
    }
  }

  /** Without the device only this computer knows. */
  async settleCancelled(live: LiveImport, api: ContextImportApi | undefined): Promise<void> {
    const { registry, runs } = this.#parts;
    const { record } = live;
    for (const batch of record.batches) if (batch.status !== "done") batch.status = "cancelled";
    live.isCancelling = true;
    const isTold =
      !api ||
      !isRunOpen(record) ||
      ((await runs.reportOrInterrupt(live, api, "cancelled")) && (await runs.finish(live, api, "cancelled")));
    live.isCancelling = false;
    if (isTold)
      Object.assign(record, {
        status: "cancelled",
        error: null,
        cancelRequested: false,
        activeBatch: null,
        pendingFinish: null,
        finishedAt: Date.now(),
      });
    else record.cancelRequested = true;
    await registry.persist(live);
  }

  /** The application works with another device now. This one is left as it is until it comes back. */
  async suspend(importId: string): Promise<AgentContextImportSnapshot> {
    const { registry } = this.#parts;
    await registry.ensureLoaded();
    const live = registry.get(importId);
    const { record, run, starting } = live;
    if (record.status === "scanning") return this.cancel({ importId });
    const isLive = (run ?? starting) !== undefined;
    if ((record.status !== "importing" && !live.isContinuing) || !isLive || live.isCancelling || record.cancelRequested)
      return registry.snapshot(live);
    live.isSuspending = true;
    live.wake();
    this.#say("the app switched to another device; pausing the import of the device it left");
    await this.#waitFor(starting);
    await this.#waitFor(live.run);
    return registry.snapshot(live);
  }

  /** For the start of the application: whatever was going on was cut. */
  async recoverOnBoot(): Promise<void> {
    const { registry } = this.#parts;
    await registry.ensureLoaded();
    for (const live of registry.all()) {
      const { record } = live;
      if (isTerminalImport(record) || record.status === "interrupted") continue;
      const what = record.status === "importing" ? "import" : "scan";
      interrupt(record, { code: "INTERRUPTED", message: `${what} interrupted by restart` });
      for (const batch of record.batches) if (batch.status === "running") batch.status = "failed";
      await registry.persist(live);
    }
    await registry.pruneTerminal();
  }

  /** Closes earlier runs of the source, which the device would otherwise keep open beside a new one. */
  async settleOpenRuns(sourceId: string, connection: ImportConnection): Promise<void> {
    const { registry } = this.#parts;
    for (const live of registry.ofSource(sourceId, connection.deviceSn)) {
      const { record } = live;
      if (!isRunOpen(record)) continue;
      record.baseUrl = parseImportEndpoint(connection.baseUrl);
      live.token = connection.accessToken;
      const api = this.#around.api(live);
      if (unresolvedBatches(record).length) {
        this.#say(`settling the previous open run of this source before rescanning: ${record.importId}`);
        this.#relaunch(live, api);
        await this.#waitFor(live.run);
      } else await this.settleCancelled(live, api);
      if (isRunOpen(record))
        throw new AgentContextError(
          "IMPORT_IN_PROGRESS",
          `${record.importId}: a run of this source is still open on the device`,
        );
    }
  }

  /** The device forgets the source. Its files stay there. */
  async removeSource({ sourceId, ...connection }: ImportConnection & { sourceId: string }) {
    const { registry } = this.#parts;
    const api = await this.#apiFor(sourceId, connection);
    const alreadyGone = await this.#forgetSource(sourceId, api);
    const removedImportIds: string[] = [];
    for (const { record } of registry.ofSource(sourceId, connection.deviceSn)) {
      await registry.remove(record.importId);
      removedImportIds.push(record.importId);
    }
    return { sourceId, alreadyGone, removedImportIds };
  }

  /** The next import looks at everything anew. What the device has already is known by its content, and not sent again. */
  async resetSource({ agent, ...connection }: ImportConnection & { agent: AgentId }) {
    const sourceId = this.#around.store.sourceIdFor(agent);
    const api = await this.#apiFor(sourceId, connection);
    await this.settleOpenRuns(sourceId, connection);
    await this.#parts.runs.closeStrayRuns(sourceId, api).catch((error: unknown) => {
      if (mapApiError(error).code !== "SOURCE_NOT_FOUND") throw mapApiError(error);
    });
    const { alreadyGone } = await this.removeSource({ sourceId, ...connection });
    return { sourceId, alreadyGone };
  }

  async #apiFor(sourceId: string, connection: ImportConnection): Promise<ContextImportApi> {
    const { registry } = this.#parts;
    parseImportEndpoint(connection.baseUrl);
    await registry.ensureLoaded();
    registry.assertNoActiveImportOfSource(sourceId, connection.deviceSn);
    return this.#around.deviceApi(connection);
  }

  async #forgetSource(sourceId: string, api: ContextImportApi): Promise<boolean> {
    try {
      await api.deleteSource(sourceId);
      return false;
    } catch (error) {
      const mapped = mapApiError(error);
      if (mapped.code !== "SOURCE_NOT_FOUND") throw mapped;
      return true;
    }
  }

  #apiOf(live: LiveImport): ContextImportApi | undefined {
    return live.token === undefined ? undefined : this.#around.api(live);
  }

  async #waitFor(work: Promise<void> | undefined): Promise<void> {
    const late = () => new Error("it still goes on");
    if (work) await withinTime(this.#around.timing.settleWaitMs, work, late).catch(() => {});
  }

  #say(text: string): void {
    this.#around.log("info", `[agent-context] ${text}`);
  }
}
