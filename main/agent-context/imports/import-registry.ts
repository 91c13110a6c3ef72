import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { AgentContextError } from "../device-api/import-errors.ts";
import {
  type ImportRecord,
  isActiveImport,
  isRunOpen,
  isSettled,
  isTerminalImport,
  snapshotOf,
} from "./import-record.ts";
import { LiveImport } from "./live-import.ts";
import type { Surroundings } from "./surroundings.ts";

/** Settled imports that are remembered. Those that a device still waits for are never forgotten. */
const MAX_RECORDS = 20;

/** All imports of this computer. Each change of one goes through `persist`, so disk, page and locks never differ. */
export class ImportRegistry {
  /** The process ends: nothing is settled any more, and the next start finds everything as it stands. */
  isDisposed = false;
  readonly #around: Surroundings;
  readonly #imports = new Map<string, LiveImport>();
  #loading: Promise<void> | undefined;

  constructor(around: Surroundings) {
    this.#around = around;
  }

  ensureLoaded(): Promise<void> {
    this.#loading ??= this.#load().catch((error: unknown) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }

  get(importId: string): LiveImport {
    const live = this.#imports.get(importId);
    if (!live) throw new AgentContextError("IMPORT_NOT_FOUND");
    return live;
  }

  all(): LiveImport[] {
    return [...this.#imports.values()];
  }

  /** The imports of one source to one device. The same source has runs of its own on each device. */
  ofSource(sourceId: string, deviceSn: string): LiveImport[] {
    return this.all().filter(({ record }) => record.sourceId === sourceId && snMatches(record.deviceSn, deviceSn));
  }

  add(record: ImportRecord): LiveImport {
    const live = new LiveImport(record);
    this.#imports.set(record.importId, live);
    return live;
  }

  async persist(live: LiveImport): Promise<void> {
    const { record, outcomes } = live;
    if (record.status !== "importing" || live.partial?.taskId !== live.activeTaskId) live.partial = undefined;
    record.outcomes = outcomes.toBase64();
    record.updatedAt = Math.max(record.updatedAt, Date.now());
    this.#syncTargetLock(live);
    // One that was forgotten meanwhile doesn't come back.
    if (this.#imports.get(record.importId) !== live) return;
    await this.#around.records.save(record);
    this.tell(live);
    await this.#releaseSnapshots(live);
  }

  tell(live: LiveImport): void {
    this.#around.onChanged(this.snapshot(live));
  }

  snapshot(live: LiveImport): AgentContextImportSnapshot {
    const { record, outcomes, activeTaskId, partial, scannedFiles } = live;
    const view = snapshotOf(record, outcomes, activeTaskId);
    const isMoving = record.status === "importing" && partial !== undefined && partial.taskId === activeTaskId;
    if (isMoving) view.progress.bytesDone = Math.min(record.planBytes, record.bytesDone + partial.bytes);
    return {
      ...view,
      ...(record.status === "scanning" && scannedFiles !== undefined && { scannedFiles }),
      settled: isSettled(record),
    };
  }

  forget(importId: string): void {
    this.#imports.delete(importId);
    this.#around.locks.release(importId);
    void this.#around.stager.releaseImport(importId);
  }

  async remove(importId: string): Promise<void> {
    await this.#around.records.remove(importId);
    this.forget(importId);
  }

  async pruneTerminal(): Promise<void> {
    const ended = this.all()
      .filter(({ record }) => !isActiveImport(record) && record.status !== "awaiting_confirm")
      .toSorted((a, b) => b.record.createdAt - a.record.createdAt);
    const open = ended.filter(({ record }) => isRunOpen(record));
    if (open.length > MAX_RECORDS) {
      const text = `[agent-context] keeping ${open.length} unfinished import records beyond the cap of ${MAX_RECORDS}`;
      this.#around.log("info", text);
    }
    const settled = ended.filter(({ record }) => !isRunOpen(record));
    for (const { record } of settled.slice(Math.max(0, MAX_RECORDS - open.length))) {
      await this.#around.records.remove(record.importId).catch(() => {});
      this.forget(record.importId);
    }
  }

  assertNoActiveImportOfSource(sourceId: string, deviceSn: string): void {
    const busy = this.ofSource(sourceId, deviceSn).find(
      (live) => isActiveImport(live.record) || live.starting !== undefined,
    );
    if (busy) throw new AgentContextError("IMPORT_IN_PROGRESS", busy.record.importId);
  }

  async #load(): Promise<void> {
    const { records, stager } = this.#around;
    for (const record of await records.list()) this.#syncTargetLock(this.add(record));
    const isAlive = ({ record }: LiveImport) => !isTerminalImport(record);
    await stager.sweep(this.all().flatMap((live) => (isAlive(live) ? [live.record.importId] : [])));
  }

  /** Nobody else moves files in the folder that an import writes to. */
  #syncTargetLock({ record, isContinuing }: LiveImport): void {
    const { importId, deviceSn, agentDir, status } = record;
    if (status === "importing" || isContinuing) this.#around.locks.hold(importId, deviceSn, agentDir);
    else this.#around.locks.release(importId);
  }

  /** One that was interrupted keeps its copies: a transfer may still read them. */
  async #releaseSnapshots(live: LiveImport): Promise<void> {
    const wasReleased = live.isReleased;
    live.isReleased = isTerminalImport(live.record);
    if (live.isReleased && !wasReleased) await this.#around.stager.releaseImport(live.record.importId);
  }
}
