import { randomUUID } from "node:crypto";
import { type ContextImportApi, type FileReport, isRunFinished } from "../device-api/context-import-api.ts";
import { AgentContextError, mapApiError } from "../device-api/import-errors.ts";
import { OUTCOMES } from "../device-api/import-plan.ts";
import type { ContextImportRun } from "#shared/context-import.ts";
import { type ImportRecord, isRunOpen, type RunStatus } from "./import-record.ts";
import { CHUNK, type PlannedFile } from "./import-record-store.ts";
import type { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import { intendedStatus, isTransientFailure } from "./outcomes.ts";
import type { Surroundings } from "./surroundings.ts";

const REPORT_CHUNK = 1000;
const MOST_RUNS = 20;

/** The device's own book of an import: what it expects, what it was told, and how it ended. */
export class DeviceRuns {
  readonly #around: Surroundings;
  readonly #registry: ImportRegistry;

  constructor(around: Surroundings, registry: ImportRegistry) {
    this.#around = around;
    this.#registry = registry;
  }

  /** Whether the run that may have been asked for exists. If so, its plan is the one that counts. */
  async reconcileIntent(live: LiveImport, api: ContextImportApi): Promise<void> {
    const { record } = live;
    const runs = await api.listImports(record.sourceId, MOST_RUNS);
    const run = runs.find(({ import_id }) => import_id === record.serverImportId);
    if (run) {
      this.#say("run intent reconciled: the server run exists, freezing the plan (no re-validation)");
      assertRunMatchesPlan(record, run, "existing");
      record.serverImportCreated = true;
    } else {
      this.#say("run intent reconciled: the server never created the run; re-validating under a fresh run id");
      this.anew(record);
    }
    await this.#registry.persist(live);
  }

  /** The next run has a name of its own, which nothing late can hit. */
  anew(record: ImportRecord): void {
    Object.assign(record, {
      serverImportId: randomUUID(),
      serverImportIntent: false,
      serverImportCreated: false,
      serverFinished: false,
      serverRunStatus: null,
    });
  }

  /** `refreshLocation` looks at the folder on the device again. */
  async create(live: LiveImport, api: ContextImportApi, refreshLocation: () => Promise<void>): Promise<void> {
    const { record } = live;
    record.serverImportIntent = true;
    await this.#registry.persist(live);
    const ask = () =>
      api.createImport(record.sourceId, {
        import_id: record.serverImportId,
        planned_count: record.planTotal,
        planned_bytes: record.planBytes,
        ...(record.locationLease && { location_lease: record.locationLease }),
      });
    if (!record.locationLease) await refreshLocation();
    const answer = await ask().catch(async (error: unknown) => {
      const { code } = mapApiError(error);
      // Left by an import of which nobody here knows any more.
      if (code === "IMPORT_IN_PROGRESS") await this.closeStrayRuns(record.sourceId, api);
      else if (code === "RUN_FINISHED") {
        this.#say("create run rejected (stale location lease); re-resolving the source and retrying once");
        await refreshLocation();
      } else throw error;
      return ask();
    });
    assertRunMatchesPlan(record, answer.import, answer.created ? "created" : "replayed");
    record.serverImportCreated = true;
    await this.#registry.persist(live);
  }

  /** Runs that would otherwise stay open for ever. */
  async closeStrayRuns(sourceId: string, api: ContextImportApi): Promise<void> {
    for (const { import_id, status } of await api.listImports(sourceId, MOST_RUNS)) {
      if (status !== "running" && status !== "partial") continue;
      await api.finish(import_id, "cancelled").catch((error: unknown) => {
        if (!["RUN_FINISHED", "RUN_NOT_FOUND"].includes(mapApiError(error).code)) throw error;
      });
    }
  }

  /** Tells the device of every outcome that it doesn't know yet. Telling twice does no harm. */
  async flushOutcomes(live: LiveImport, api: ContextImportApi): Promise<void> {
    const { record, outcomes } = live;
    const untold: number[] = [];
    for (let at = 0; at < outcomes.size; at++)
      if (outcomes.outcome(at) !== OUTCOMES.pending && !outcomes.reported(at)) untold.push(at);
    for (let from = 0; from < untold.length; from += REPORT_CHUNK) {
      const indices = untold.slice(from, from + REPORT_CHUNK);
      const told = indices.map((at) => outcomes.outcome(at));
      const body = await this.#reportOf(live, indices);
      let isOver = false;
      try {
        await api.reportFiles(record.serverImportId, body);
      } catch (error) {
        if (!isRunFinished(error)) throw mapApiError(error);
        isOver = true;
      }
      // What has changed while it was told has to be told again.
      for (const [at, index] of indices.entries())
        if (outcomes.outcome(index) === told[at]) outcomes.setReported(index);
      if (!isOver) await this.#registry.persist(live);
    }
  }

  async #reportOf(live: LiveImport, indices: readonly number[]): Promise<FileReport> {
    const { record, outcomes, failureCodes } = live;
    const body: FileReport = { done: [], failed: [], skipped: [] };
    for await (const file of this.#planned(record, indices)) {
      const outcome = outcomes.outcome(file.index);
      const [size, mtime] = record.observed[file.index] ?? [file.size, file.mtime];
      // The others are kept: a later run of the device hears everything again.
      if (size === file.size && mtime === file.mtime) delete record.observed[file.index];
      if (outcome === OUTCOMES.done) body.done.push({ rel: file.rel, size, mtime });
      else if (outcome === OUTCOMES.failed)
        body.failed.push({ rel: file.rel, code: failureCodes.get(file.index) ?? "UNKNOWN" });
      else if (outcome === OUTCOMES.skipped) body.skipped.push(file.rel);
    }
    return body;
  }

  /** Only the parts of the plan in which they stand are read. */
  async *#planned(record: ImportRecord, indices: readonly number[]): AsyncGenerator<PlannedFile> {
    const wanted = new Set(indices);
    for (const chunk of new Set(indices.map((index) => Math.floor(index / CHUNK) * CHUNK))) {
      const end = Math.min(record.planTotal, chunk + CHUNK);
      for await (const file of this.#around.records.readPlan(record.importId, record.chunkOffsets, chunk, end))
        if (wanted.has(file.index)) yield file;
    }
  }

  /** A device that is away for a while doesn't end an import that may have taken hours. */
  async #patiently(live: LiveImport, work: () => Promise<unknown>): Promise<void> {
    for (const delay of [...this.#around.timing.autoRetryDelaysMs, undefined]) {
      try {
        await work();
        return;
      } catch (error) {
        const isOver = delay === undefined || live.isStopping || this.#registry.isDisposed;
        if (isOver || isTransientFailure(mapApiError(error).code) !== true) throw error;
        await live.rest(delay);
      }
    }
  }

  /** False when something couldn't be told; the import waits then, so that none ends while its device doesn't know. */
  async reportOrInterrupt(live: LiveImport, api: ContextImportApi, status?: RunStatus): Promise<boolean> {
    const { record } = live;
    try {
      await this.#patiently(live, () => this.flushOutcomes(live, api));
      return true;
    } catch (error) {
      const { code, message } = mapApiError(error);
      if (markRunAbsent(record, code)) return true;
      this.#say(`outcome report failed, keeping the import resumable: ${code}`);
      interrupt(record, { code: "REPORT_FAILED", message }, status ?? intendedStatus(live));
      await this.#registry.persist(live);
      return false;
    }
  }

  /** False when the run is still open. The caller saves the record. */
  async finish(live: LiveImport, api: ContextImportApi, status: RunStatus): Promise<boolean> {
    const { record } = live;
    const settle = (told: string) =>
      Object.assign(record, { serverFinished: true, serverRunStatus: told, pendingFinish: null });
    if (!isRunOpen(record)) return true;
    try {
      await this.#patiently(live, () => api.finish(record.serverImportId, status));
      settle(status);
      return true;
    } catch (error) {
      const { code, message } = mapApiError(error);
      if (markRunAbsent(record, code)) return true;
      if (code !== "RUN_FINISHED") {
        this.#say(`finish failed, keeping the import resumable: ${code}`);
        interrupt(record, { code, message }, status);
        return false;
      }
    }
    const remote = await this.remoteRunStatus(record, api);
    if (remote === status) {
      settle(status);
      return true;
    }
    this.#say(`finish rejected: server run already terminal ${remote} expected ${status}`);
    interrupt(record, { code: "RUN_FINISHED", message: `server run is ${remote}, expected ${status}` }, status);
    Object.assign(record, { serverFinished: true, serverRunStatus: remote === "partial" ? "unknown" : remote });
    return false;
  }

  async remoteRunStatus(record: ImportRecord, api: ContextImportApi): Promise<ContextImportRun["status"]> {
    try {
      const runs = await api.listImports(record.sourceId, MOST_RUNS);
      const status = runs.find(({ import_id }) => import_id === record.serverImportId)?.status ?? "unknown";
      return status === "running" ? "unknown" : status;
    } catch (error) {
      this.#say(`could not read the server run status: ${mapApiError(error).code}`);
      return "unknown";
    }
  }

  #say(text: string): void {
    this.#around.log("info", `[agent-context] ${text}`);
  }
}

/** Nothing is told or finished any more that the device has forgotten. */
function markRunAbsent(record: ImportRecord, code: string): boolean {
  if (code !== "RUN_NOT_FOUND" && code !== "SOURCE_NOT_FOUND") return false;
  Object.assign(record, { serverFinished: true, serverRunStatus: "unknown", pendingFinish: null });
  return true;
}

export function interrupt(
  record: ImportRecord,
  error: { code: string; message: string },
  pendingFinish = record.pendingFinish,
): void {
  Object.assign(record, { status: "interrupted", error, pendingFinish, activeBatch: null, finishedAt: null });
}

/** Uploads under another plan could never be told, and the run never finished. */
function assertRunMatchesPlan(record: ImportRecord, run: ContextImportRun, where: string): void {
  const { planned_count: files, planned_bytes: bytes } = run;
  if (files === record.planTotal && bytes === record.planBytes) return;
  throw new AgentContextError(
    "SERVER_INVALID",
    `${where} server run plans ${files} files / ${bytes} bytes but the local plan has ${record.planTotal} / ` +
      `${record.planBytes}; refusing to upload against a different plan (re-import to start over)`,
  );
}
