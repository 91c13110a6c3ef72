import { isAtRest, isTerminal, SIDECAR_STATUS } from "#shared/transfer/sidecar-protocol.ts";
import type { ContextImportApi } from "../device-api/context-import-api.ts";
import { mapApiError } from "../device-api/import-errors.ts";
import { type BatchFileWork, rekey } from "./batch-files.ts";
import { type BatchTransfers, effectivePolicy, refOf } from "./batch-transfers.ts";
import { type DeviceRuns, interrupt } from "./device-run.ts";
import { type ImportBatch, isTerminalImport } from "./import-record.ts";
import type { PlannedFile } from "./import-record-store.ts";
import type { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import {
  addWarning,
  type BatchFiles,
  countOf,
  DEVICE_BUSY_WARNING,
  dropWarning,
  intendedStatus,
  isOpen,
  isTransientFailure,
  settleCompletedBatch,
} from "./outcomes.ts";
import type { Surroundings } from "./surroundings.ts";

const SWITCHED = {
  code: "DEVICE_SWITCHED",
  message: "paused because the app switched to another device; continue on this device to resume",
};
/** The device has no folder to write to. */
const TARGET_DIR_MISSING_CODES: ReadonlySet<string> = new Set(["60004", "60001", "62002"]);
const BUSY = "the device was temporarily busy; continue the import to resume the remaining files";

type Mark = { done: number; taskId: string | null; bytes: number };
const hasMoved = (before: Mark, now: Mark) =>
  now.done > before.done || (now.taskId === before.taskId && now.bytes > before.bytes);

/** Takes the files of an import to their device, batch after batch, and ends it when the fate of each is known. */
export class RunLoop {
  readonly #around: Surroundings;
  readonly #registry: ImportRegistry;
  readonly #runs: DeviceRuns;
  readonly #transfers: BatchTransfers;
  readonly #files: BatchFileWork;

  constructor(
    around: Surroundings,
    parts: { registry: ImportRegistry; runs: DeviceRuns; transfers: BatchTransfers; files: BatchFileWork },
  ) {
    this.#around = around;
    this.#registry = parts.registry;
    this.#runs = parts.runs;
    this.#transfers = parts.transfers;
    this.#files = parts.files;
  }

  /** Settles when the import has ended, rests, or the process ends. */
  async run(live: LiveImport, api: ContextImportApi, isResumed: boolean): Promise<void> {
    const { record } = live;
    dropWarning(live, DEVICE_BUSY_WARNING);
    if (live.isSuspending && !live.isCancelling) return this.#settleSuspended(live);
    if (!(await this.#runs.reportOrInterrupt(live, api))) return;
    const tried = new Set<ImportBatch>();
    const remade = new Set<ImportBatch>();
    let again: ImportBatch | undefined;
    while (!live.isCancelling) {
      if (this.#registry.isDisposed) return;
      const isWanted = (one: ImportBatch) =>
        one.status !== "done" && (isResumed || one.status !== "cancelled") && !tried.has(one);
      const batch = record.batches.find(isWanted);
      if (!batch) break;
      if (live.isSuspending) return this.#settleSuspended(live);
      const { attempt } = batch;
      const isKnown = isResumed || batch.status === "uncertain" || again === batch;
      again = undefined;
      const before = this.#mark(live, batch);
      const isClear = await this.#tryBatch(live, batch, api, isKnown);
      if (this.#registry.isDisposed) return;
      if (live.isSuspending && !live.isCancelling) return this.#settleSuspended(live);
      if (!(await this.#runs.reportOrInterrupt(live, api))) return;
      await this.#registry.persist(live);
      if (batch.status === "done") await this.#tidy(live, batch);
      if (!isClear) {
        if (!(await this.#settleUncertain(live, batch))) return;
        continue;
      }
      const isRekeyed = batch.status === "pending" && batch.attempt > attempt;
      if (isRekeyed && !live.isCancelling) continue;
      if (batch.status === "failed" && !live.isCancelling) {
        if (!remade.has(batch) && (await this.#recoverTargetDir(live, batch, api))) {
          remade.add(batch);
          again = batch;
          continue;
        }
        const verdict = await this.#autoResume(live, batch, hasMoved(before, this.#mark(live, batch)));
        if (verdict === "disposed") return;
        if (verdict === "resume") {
          again = batch;
          continue;
        }
      }
      tried.add(batch);
    }
    if (live.isCancelling && !(await this.#cancelAll(live, api))) return;
    if (live.isSuspending && !live.isCancelling && !isDone(live)) return this.#settleSuspended(live);
    await this.#finalize(live, api);
  }

  /** The same, where a device that is away for a moment only makes the batch wait. */
  async #tryBatch(live: LiveImport, batch: ImportBatch, api: ContextImportApi, isKnown: boolean): Promise<boolean> {
    try {
      return await this.#runBatch(live, batch, api, isKnown);
    } catch (error) {
      const { code } = mapApiError(error);
      if (isTransientFailure(code) !== true) throw error;
      live.trouble = code;
      batch.status = "failed";
      return true;
    }
  }

  /** False when nobody knows whether its task exists. */
  async #runBatch(live: LiveImport, batch: ImportBatch, api: ContextImportApi, isKnown: boolean): Promise<boolean> {
    const { record } = live;
    const files = await this.#filesOf(live, batch);
    live.trouble = undefined;
    let taskId: string | undefined;
    let replaced: string | undefined;
    // Its task would still send them. The rest goes under a new one.
    if ((await this.#files.skipExcluded(live, files)) && batch.clientRef !== null) batch.rekeyPending = true;
    const wasHandedOver = batch.attempt > 0 || (batch.taskId ?? batch.clientRef) !== null;
    if (isKnown && (batch.taskId ?? batch.clientRef) !== null) {
      await this.#transfers.reachable();
      await this.#files.restage(live, files);
      const task = this.#transfers.find(live, batch);
      // It lists files that have gone, and would only fail again.
      if (task && batch.rekeyPending && isAtRest(task.status)) {
        if (!isTerminal(task.status)) await this.#transfers.cancel(task.id);
        await this.#transfers.sweep(live, task.id, files);
        replaced = task.id;
        rekey(batch);
      } else if (task && (await this.#transfers.revive(live, task)) === "stale") rekey(batch);
      else taskId = task?.id;
    }
    if (taskId === undefined) {
      const open = [...files.values()].filter((file) => isOpen(live, file));
      if (open.length) await api.ensureFolder(record.agentDir);
      let uploads = await this.#files.stage(live, open);
      if (wasHandedOver && uploads.length) uploads = await this.#files.adoptArrived(live, uploads, api);
      if (live.isStopping || this.#registry.isDisposed) return true;
      if (!uploads.length) {
        batch.status = countOf(live, files).failed ? "failed" : "done";
        return true;
      }
      // Written before it is asked for, so that a crash in between leaves something to look for.
      Object.assign(batch, { clientRef: refOf(record, batch), targetDir: record.agentDir });
      await this.#registry.persist(live);
      const queued = await this.#transfers.enqueue(live, batch, uploads);
      if (queued === "stopped") return true;
      if (queued === "uncertain") {
        batch.status = "uncertain";
        return false;
      }
      ({ taskId } = queued);
    }
    await this.#begin(live, batch, taskId);
    const { status, swept } = await this.#transfers.follow(live, taskId, files, api);
    if (status === "disposed") return true;
    this.#end(live);
    if (status === "suspended") {
      await this.#transfers.pause(taskId);
      return true;
    }
    if (status === "completed") {
      batch.status = settleCompletedBatch(live, files, swept);
      if (batch.status === "sweep_pending") await this.#resweep(live, batch, files, api);
    } else batch.status = "failed";
    if (batch.status === "failed") {
      const open = [...files.values()].filter((file) => isOpen(live, file));
      const vanished = await this.#files.skipVanished(live, open);
      if (this.#files.settleVanished(live, batch, files, vanished, swept)) replaced = taskId;
    }
    // It would stay in the task center with a retry that has nothing left to do.
    if (replaced !== undefined) await this.#transfers.remove(replaced, "superseded batch task");
    return true;
  }

  async #begin(live: LiveImport, batch: ImportBatch, taskId: string): Promise<void> {
    Object.assign(batch, { taskId, engine: "sidecar", status: "running" });
    Object.assign(live.record, { engine: "sidecar", activeBatch: batch.index });
    live.activeTaskId = taskId;
    await this.#registry.persist(live);
  }

  #end(live: LiveImport): void {
    live.activeTaskId = null;
    live.record.activeBatch = null;
  }

  /** What of the batch is sent at all, by its name on the device. */
  async #filesOf({ record }: LiveImport, { start, end }: ImportBatch): Promise<BatchFiles> {
    const files = new Map<string, PlannedFile>();
    for await (const file of this.#around.records.readPlan(record.importId, record.chunkOffsets, start, end))
      if (effectivePolicy(record, file)) files.set(file.rel, file);
    return files;
  }

  async #tidy(live: LiveImport, { taskId, start, end }: ImportBatch): Promise<void> {
    const indices = Array.from({ length: end - start }, (_, at) => start + at);
    await this.#around.stager.release(live.record.importId, indices);
    if (taskId !== null) await this.#transfers.remove(taskId, "finished sync task");
  }

  /** The transfer is over, and what became of its files is still to be read. */
  async #resweep(
    live: LiveImport,
    batch: ImportBatch,
    files: BatchFiles,
    api: ContextImportApi,
    underCancel = false,
  ): Promise<void> {
    const { attempts, delayMs } = this.#around.timing.sweepRetry;
    for (let attempt = 0; attempt < attempts; attempt++) {
      await live.rest(delayMs * 2 ** attempt);
      if (this.#registry.isDisposed || (live.isStopping && !underCancel)) return;
      try {
        await this.#transfers.sweep(live, batch.taskId ?? "", files);
      } catch {
        this.#say(`outcome re-sweep failed (attempt ${attempt + 1} of ${attempts})`);
        continue;
      }
      batch.status = settleCompletedBatch(live, files, true);
      await this.#registry.persist(live);
      await this.#runs
        .flushOutcomes(live, api)
        .catch(() => this.#say("outcome report after re-sweep failed (will retry at the batch gate)"));
      return;
    }
    this.#say(
      `batch ${batch.index} completed but its outcomes could not be read; leaving it sweep_pending for continue`,
    );
  }

  /** Waits until it is known whether the task exists. False when the process ends. */
  async #settleUncertain(live: LiveImport, batch: ImportBatch): Promise<boolean> {
    while (!this.#registry.isDisposed) {
      if (live.isStopping || this.#transfers.find(live, batch)) return true;
      if (await this.#transfers.isAbsent(live, batch)) {
        this.#say(
          `uncertain batch task confirmed absent after the reconcile window, re-enqueueing: batch ${batch.index}`,
        );
        return true;
      }
      await live.rest(this.#around.timing.safetyMs);
    }
    return false;
  }

  /** Made anew once in a run of the import. */
  async #recoverTargetDir(live: LiveImport, batch: ImportBatch, api: ContextImportApi): Promise<boolean> {
    const codes = await this.#failuresOf(live, batch);
    if (!codes.some((code) => TARGET_DIR_MISSING_CODES.has(code))) return false;
    this.#say(`device target folder is missing; re-creating it and resuming the batch once: batch ${batch.index}`);
    return api.ensureFolder(live.record.agentDir).then(
      () => true,
      () => false,
    );
  }

  async #failuresOf(live: LiveImport, batch: ImportBatch): Promise<string[]> {
    const task = batch.taskId === null ? undefined : this.#around.transfers.viewOf(batch.taskId);
    const codes = [live.trouble ?? "", task?.status === SIDECAR_STATUS.Fail ? task.errorCode : ""];
    for (const { index } of (await this.#filesOf(live, batch)).values()) codes.push(live.failureCodes.get(index) ?? "");
    return codes;
  }

  #mark({ outcomes }: LiveImport, { taskId }: ImportBatch): Mark {
    const bytes = taskId === null ? 0 : (this.#around.transfers.viewOf(taskId)?.completeSize ?? 0);
    return { done: outcomes.counts().done, taskId, bytes };
  }

  /** A batch that failed only for passing reasons goes on by itself, each time after a longer wait. */
  async #autoResume(
    live: LiveImport,
    batch: ImportBatch,
    hasProgressed: boolean,
  ): Promise<"resume" | "stop" | "disposed"> {
    const { autoRetryDelaysMs } = this.#around.timing;
    const verdicts = new Set((await this.#failuresOf(live, batch)).map(isTransientFailure));
    if (verdicts.has(false) || !verdicts.has(true)) return "stop";
    const used = hasProgressed ? 0 : (batch.autoRetries ?? 0);
    const delay = autoRetryDelaysMs[used];
    if (delay === undefined) {
      this.#say(`batch still fails on transient errors after ${used} automatic resumes: batch ${batch.index}`);
      addWarning(live, DEVICE_BUSY_WARNING, BUSY);
      await this.#registry.persist(live);
      return "stop";
    }
    // Counted before the wait, so that a restart doesn't give it back.
    batch.autoRetries = used + 1;
    await this.#registry.persist(live);
    this.#say(`batch failed on a transient error; resuming automatically: batch ${batch.index}, attempt ${used + 1}`);
    if (!live.isStopping) await live.rest(delay);
    if (this.#registry.isDisposed) return "disposed";
    if (live.isSuspending) batch.autoRetries = used;
    if (live.isStopping) return "stop";
    // The one before may be what has failed.
    await this.#around.renewSession(live);
    return "resume";
  }

  /** Nothing of the import moves any more, and what has arrived is known. False when the process ends before. */
  async #cancelAll(live: LiveImport, api: ContextImportApi): Promise<boolean> {
    for (;;) {
      let isSettled = true;
      for (const batch of live.record.batches) {
        if (this.#registry.isDisposed) return false;
        if (batch.status === "done" || batch.status === "cancelled") continue;
        if ((batch.taskId ?? batch.clientRef) === null) batch.status = "cancelled";
        else if (!(await this.#cancelBatch(live, batch, api))) isSettled = false;
      }
      await this.#registry.persist(live);
      if (isSettled) return true;
      await live.rest(this.#around.timing.safetyMs);
    }
  }

  async #cancelBatch(live: LiveImport, batch: ImportBatch, api: ContextImportApi): Promise<boolean> {
    await this.#transfers.reachable();
    const task = this.#transfers.find(live, batch);
    if (!task) {
      if (!(await this.#transfers.isAbsent(live, batch))) return false;
      batch.status = "cancelled";
      return true;
    }
    const files = await this.#filesOf(live, batch);
    await this.#begin(live, batch, task.id);
    const { status, swept } = await this.#transfers.follow(live, task.id, files, api);
    this.#end(live);
    if (status === "disposed") return false;
    const { pending, failed } = countOf(live, files);
    batch.status = !pending && !failed ? "done" : status === "completed" && !swept ? "sweep_pending" : "cancelled";
    if (batch.status === "sweep_pending") await this.#resweep(live, batch, files, api, true);
    return true;
  }

  /** An import ends only when nothing about it is unknown. */
  async #finalize(live: LiveImport, api: ContextImportApi): Promise<void> {
    const { record } = live;
    const rest = (code: string, message: string) => {
      interrupt(record, { code, message });
      return this.#registry.persist(live);
    };
    const has = (status: ImportBatch["status"]) => record.batches.some((batch) => batch.status === status);
    if (has("uncertain")) return rest("ENQUEUE_UNCERTAIN", "sidecar enqueue result unknown; continue to reconcile");
    if (has("sweep_pending"))
      return rest("SWEEP_PENDING", "upload finished but file outcomes could not be read; continue to re-sweep");
    const status = intendedStatus(live);
    if (status === "cancelled")
      for (const batch of record.batches) if (batch.status !== "done") batch.status = "cancelled";
    if (!(await this.#runs.reportOrInterrupt(live, api, status))) return;
    if (await this.#runs.finish(live, api, status))
      Object.assign(record, {
        status,
        error: null,
        pendingFinish: null,
        cancelRequested: false,
        activeBatch: null,
        finishedAt: Date.now(),
      });
    await this.#registry.persist(live);
  }

  /** It rests until the application is back on its device, which hears nothing of that. */
  async #settleSuspended(live: LiveImport): Promise<void> {
    const { record } = live;
    live.isSuspending = false;
    for (const batch of record.batches) {
      if (batch.status === "uncertain") {
        const task = this.#transfers.find(live, batch);
        if (task) await this.#transfers.pause(task.id);
      } else if (batch.status === "running") batch.status = "failed";
    }
    interrupt(record, SWITCHED);
    await this.#registry.persist(live);
  }

  /** The way to the device that was left may have broken before the import could rest. */
  async keepResumable(live: LiveImport): Promise<void> {
    const { record } = live;
    const isIt = live.isSuspending && record.status === "interrupted" && !live.isCancelling && !record.cancelRequested;
    if (!isIt || record.error?.code === SWITCHED.code) return;
    record.error = SWITCHED;
    await this.#registry.persist(live).catch(() => {});
  }

  /** The loop has failed. */
  async fail(live: LiveImport, error: unknown): Promise<void> {
    const { record } = live;
    const { code, message } = mapApiError(error);
    this.#say(`import loop failed: ${code}`);
    const isPassing = code === "INTERRUPTED" || isTransientFailure(code) === true;
    Object.assign(record, {
      status: isPassing ? "interrupted" : "failed",
      error: { code, message },
      activeBatch: null,
    });
    record.finishedAt = isTerminalImport(record) ? Date.now() : null;
    await this.#registry.persist(live).catch(() => {});
  }

  #say(text: string): void {
    this.#around.log("info", `[agent-context] ${text}`);
  }
}

const isDone = ({ record }: LiveImport) => record.batches.every(({ status }) => status === "done");
