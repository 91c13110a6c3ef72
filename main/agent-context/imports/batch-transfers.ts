import {
  CLIENT_REFS,
  isAtRest,
  isTerminal,
  SIDECAR_STATUS,
  type SidecarTaskView,
} from "#shared/transfer/sidecar-protocol.ts";
import type { ConflictPolicy } from "#shared/transfer/sidecar-protocol.ts";
import { isRefusal, isSidecarRunUncertain } from "../../transfer-tasks/route-leases.ts";
import { AgentContextError, mapApiError } from "../device-api/import-errors.ts";
import { OUTCOMES } from "../device-api/import-plan.ts";
import type { ContextImportApi } from "../device-api/context-import-api.ts";
import type { Snapshot } from "../staging/session-stager.ts";
import type { DeviceRuns } from "./device-run.ts";
import type { ImportBatch, ImportRecord } from "./import-record.ts";
import type { PlannedFile } from "./import-record-store.ts";
import type { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import { type BatchFiles, markFailed, markOutcome } from "./outcomes.ts";
import type { Surroundings } from "./surroundings.ts";

export type Upload = PlannedFile & { snapshot: Snapshot };
/** How following a transfer has ended; "suspended" and "disposed" say nothing of the transfer. */
export type Followed = {
  status: "completed" | "failed" | "cancelled" | "suspended" | "disposed";
  /** What became of each file was read at the end. */
  swept: boolean;
};
/** "uncertain": it may have been queued; "stopped": it wasn't, and isn't wanted any more. */
export type Enqueued = { taskId: string } | "uncertain" | "stopped";

const ROWS = 500;
const { Finish, Pause } = SIDECAR_STATUS;

/** The name under which the transfers know a batch. While such a task runs, queueing it again makes no second one. */
export const batchClientRef = (importId: string, index: number, attempt: number): string =>
  `${CLIENT_REFS.contextImport}${importId}:${index}:${attempt}`;
export const refOf = ({ importId }: ImportRecord, { clientRef, index, attempt }: ImportBatch): string =>
  clientRef ?? batchClientRef(importId, index, attempt);

/** How a file gets its name when the device has one of that name; undefined leaves it out. */
export function effectivePolicy(
  { conflictChoice }: ImportRecord,
  { action }: Pick<PlannedFile, "action">,
): ConflictPolicy | undefined {
  // Nobody expects a file there, so one that came meanwhile belongs to somebody.
  if (action === "new") return "keep_both";
  if (action === "changed") return "overwrite";
  return conflictChoice === "skip" ? undefined : (conflictChoice ?? "keep_both");
}

/** The batches of imports as uploads of the task center: queued once, found again after anything, and followed. */
export class BatchTransfers {
  readonly #around: Surroundings;
  readonly #registry: ImportRegistry;
  readonly #runs: DeviceRuns;

  constructor(around: Surroundings, registry: ImportRegistry, runs: DeviceRuns) {
    this.#around = around;
    this.#registry = registry;
    this.#runs = runs;
  }

  /** Whether it can be told for certain which tasks there are. */
  async reachable(): Promise<boolean> {
    const { transfers } = this.#around;
    try {
      await transfers.ensureStarted();
      return transfers.areViewsSynced;
    } catch {
      return false;
    }
  }

  find({ record }: LiveImport, batch: ImportBatch): SidecarTaskView | undefined {
    const { transfers } = this.#around;
    const known = batch.taskId === null ? undefined : transfers.viewOf(batch.taskId);
    return known ?? transfers.findByClientRef(refOf(record, batch));
  }

  /** Queues a batch, waiting for a way to the device as long as there is none. */
  async enqueue(live: LiveImport, batch: ImportBatch, files: readonly Upload[]): Promise<Enqueued> {
    const { record } = live;
    const { transfers, timing } = this.#around;
    const clientRef = refOf(record, batch);
    const request = {
      targetDir: record.agentDir,
      title: record.agentDir.split("/").at(-1) ?? "",
      preserveRelativePaths: true,
      conflictPolicy: "keep_both" as const,
      files: files.map((file) => {
        const { path, size } = file.snapshot;
        return { path, name: file.rel, size, conflictPolicy: effectivePolicy(record, file) ?? "skip" };
      }),
    };
    for (let rounds = 0; ;) {
      const lease = await this.#wayFor(live);
      if (!lease) return "stopped";
      try {
        return { taskId: (await transfers.enqueueUpload(request, lease, { clientRef })).id };
      } catch (error) {
        if (isRefusal(error)) throw new AgentContextError("TRANSFER_ENGINE_UNAVAILABLE", "the batch was refused");
        this.#say("sidecar enqueue uncertain, reconciling by clientRef", error);
        const isKnownAbsent = !isSidecarRunUncertain(error) && (await this.reachable());
        const found = await this.#showsUp(live, batch);
        if (found) return { taskId: found.id };
        if (live.isStopping || this.#registry.isDisposed) return "uncertain";
        // The same reference can't make a second task.
        if (++rounds >= 2 && !isKnownAbsent) return "uncertain";
        if (rounds >= timing.enqueueReconcile.attempts)
          throw new AgentContextError("TRANSFER_ENGINE_UNAVAILABLE", "no transfer process took the batch");
      }
    }
  }

  /** Looks for the task for as long as its report may still be on its way. */
  async #showsUp(live: LiveImport, batch: ImportBatch): Promise<SidecarTaskView | undefined> {
    const { attempts, delayMs } = this.#around.timing.enqueueReconcile;
    for (let attempt = 0; ; attempt++) {
      const found = this.find(live, batch);
      if (found || attempt >= attempts || this.#registry.isDisposed || live.isSuspending) return found;
      await live.rest(delayMs);
    }
  }

  /** True when the transfers have no such task, also none that is still to be reported. */
  async isAbsent(live: LiveImport, batch: ImportBatch): Promise<boolean> {
    return (await this.reachable()) && !(await this.#showsUp(live, batch)) && !this.#registry.isDisposed;
  }

  /** Undefined when the import is to stop before there is a way. */
  async #wayFor(live: LiveImport, taskId?: string) {
    while (!live.isStopping && !this.#registry.isDisposed) {
      try {
        const lease = await this.#around.lease(live, taskId);
        if (!live.isStopping && !this.#registry.isDisposed) return lease;
        lease.dispose();
      } catch (error) {
        this.#say("no way to the device yet", error);
        await live.rest(this.#around.timing.safetyMs);
      }
    }
    return undefined;
  }

  /**
   * Makes a task of an earlier time run again, and end with its page and account. "stale": the transfers refuse it for
   * good. A way that can't be had now is no matter, because whoever follows the task tries again.
   */
  async revive(live: LiveImport, task: SidecarTaskView): Promise<"running" | "stale"> {
    const { transfers } = this.#around;
    const isRunning = !isAtRest(task.status);
    if (task.status === Finish || (isRunning && transfers.leases.isHeld(task.id)) || live.isStopping) return "running";
    try {
      const lease = await this.#around.lease(live, task.id);
      if (live.isStopping) lease.dispose();
      else if (isRunning) await transfers.adoptRunningRoute(task.id, lease);
      else await transfers.run(task.status === Pause ? "resume" : "retry", task.id, lease);
    } catch (error) {
      live.trouble = "NETWORK_ERROR";
      if (isRefusal(error) && isTerminal(task.status)) {
        this.#say("sidecar retry refused, rotating the batch key", error);
        return "stale";
      }
      this.#say("sidecar route recovery deferred", error);
      // Nobody would stop it. It goes on over a way of its own as soon as there is one.
      if (isRunning) await transfers.pause(task.id).catch(() => {});
    }
    return "running";
  }

  /** Follows the task to its end and notes what becomes of each file. */
  async follow(live: LiveImport, taskId: string, files: BatchFiles, api: ContextImportApi): Promise<Followed> {
    const { transfers, timing } = this.#around;
    let seen = 0;
    let last = "";
    const off = transfers.onViewUpdated((_, { id, status }) => {
      if (id !== taskId || status === last) return;
      last = status;
      live.wake();
    });
    try {
      for (;;) {
        if (this.#registry.isDisposed) return { status: "disposed", swept: false };
        if (live.isSuspending && !live.isCancelling) return { status: "suspended", swept: false };
        // Before its process has told of the tasks, nothing can be said to have gone.
        const isKnown = await this.reachable();
        const task = transfers.viewOf(taskId);
        if (task && isTerminal(task.status)) {
          const swept = await this.#sweepAndReport(live, taskId, files, api);
          const status = task.status === Finish ? "completed" : task.status === "cancel" ? "cancelled" : "failed";
          return { status, swept };
        }
        if (!task && isKnown) return { status: "failed", swept: false };
        if (task && live.isCancelling) await this.cancel(taskId);
        // A crash or a page that has gone has interrupted it, which nobody can pause by itself. Or its start got no answer.
        else if (task) await this.revive(live, task);
        if (task && task.updatedAt !== seen) await this.#sweepAndReport(live, taskId, files, api);
        seen = task?.updatedAt ?? 0;
        // Much may have happened while its files were read.
        const { status = Pause } = transfers.viewOf(taskId) ?? {};
        if (!isTerminal(status)) await live.rest(isAtRest(status) ? timing.safetyMs : timing.pollMs);
      }
    } finally {
      off();
    }
  }

  /** Whether the files' rows could be read. */
  async #sweepAndReport(live: LiveImport, taskId: string, files: BatchFiles, api: ContextImportApi): Promise<boolean> {
    let isRead = false;
    try {
      await this.sweep(live, taskId, files);
      isRead = true;
      await this.#registry.persist(live);
      await this.#runs.flushOutcomes(live, api);
    } catch (error) {
      if (!isRead) this.#registry.tell(live);
      this.#say("sidecar sweep failed", error);
    }
    return isRead;
  }

  async sweep(live: LiveImport, taskId: string, files: BatchFiles): Promise<void> {
    const { record, outcomes } = live;
    live.partial = undefined;
    let bytes = 0;
    for (let from = 0; ;) {
      const { items, total } = await this.#around.transfers.filesRaw(taskId, from, ROWS);
      for (const row of items) {
        const file = files.get(row.rel);
        if (!file) continue;
        if (row.failed || row.error) markFailed(live, file, row.error || "UPLOAD_FAILED");
        else if (row.skipped) markOutcome(live, file, OUTCOMES.skipped);
        else if (row.done) {
          if (outcomes.outcome(file.index) !== OUTCOMES.done) {
            const mtime = record.observed[file.index]?.[1] ?? file.mtime;
            record.observed[file.index] = [row.size, mtime];
          }
          markOutcome(live, file, OUTCOMES.done);
        } else if (row.sent > 0 && row.size > 0) bytes += Math.round(file.size * Math.min(1, row.sent / row.size));
      }
      from += items.length;
      if (!items.length || from >= total) break;
    }
    live.partial = { taskId, bytes };
  }

  async cancel(taskId: string): Promise<void> {
    await this.#around.transfers.cancel(taskId).catch((error: unknown) => this.#say("cancelling a task failed", error));
  }

  /** Its upload must not go on for a device that the application has left. */
  async pause(taskId: string): Promise<void> {
    const { transfers } = this.#around;
    const isResting = () => isAtRest(transfers.viewOf(taskId)?.status ?? Pause);
    if (isResting()) return;
    try {
      await transfers.pause(taskId);
    } catch (error) {
      if (isResting()) return;
      this.#say("pausing the batch task after a device switch failed, cancelling it instead", error);
      await this.cancel(taskId);
    }
  }

  /** Takes a task out of the task center that has nothing left to do. */
  async remove(taskId: string, what: string): Promise<void> {
    await this.#around.transfers.remove(taskId).catch((error: unknown) => this.#say(`${what} removal failed`, error));
  }

  #say(text: string, error: unknown): void {
    // What others say may hold paths of the user.
    const { code } = mapApiError(error);
    const reason = code === "INTERNAL" && error instanceof Error ? error.name : code;
    this.#around.log("info", `[agent-context] ${text}: ${reason}`);
  }
}
