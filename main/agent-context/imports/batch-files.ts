import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { lstat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import type { ContextImportApi } from "../device-api/context-import-api.ts";
import { AgentContextError } from "../device-api/import-errors.ts";
import { OUTCOMES } from "../device-api/import-plan.ts";
import type { Snapshot } from "../staging/session-stager.ts";
import { toStageError } from "../staging/stage-error.ts";
import type { Upload } from "./batch-transfers.ts";
import type { ImportBatch, ImportRecord } from "./import-record.ts";
import type { PlannedFile } from "./import-record-store.ts";
import type { ImportRegistry } from "./import-registry.ts";
import type { LiveImport } from "./live-import.ts";
import { type BatchFiles, countOf, isOpen, markFailed, markOutcome } from "./outcomes.ts";
import type { Surroundings } from "./surroundings.ts";

/** Most of the time goes into waiting for the disk. */
const STAGED_AT_ONCE = 16;
const VANISH_PROBE_CONCURRENCY = 32;
export const LOCAL_DISK_FULL_CODE = "LOCAL_DISK_FULL";
export const SOURCE_UNREADABLE_CODE = "SOURCE_UNREADABLE";

/** The files of a batch on this computer: their masked copies, and what happens when they are gone. */
export class BatchFileWork {
  readonly #around: Surroundings;
  readonly #registry: ImportRegistry;

  constructor(around: Surroundings, registry: ImportRegistry) {
    this.#around = around;
    this.#registry = registry;
  }

  /** Leaves out what the user has excluded since it was planned. Answers how many files that were. */
  async skipExcluded(live: LiveImport, files: BatchFiles): Promise<number> {
    let count = 0;
    for (const file of files.values())
      if (isOpen(live, file) && (await this.#around.isExcluded(live.record.agent, file))) {
        markOutcome(live, file, OUTCOMES.skipped);
        count++;
      }
    return count;
  }

  /** Copies what is to be sent. Nothing ever leaves from its own place. */
  async stage(live: LiveImport, files: readonly PlannedFile[]): Promise<Upload[]> {
    const { stager } = this.#around;
    const staged: Upload[] = [];
    try {
      await stager.ensureSpace(files.reduce((sum, { size }) => sum + size, 0));
    } catch {
      for (const file of files) markFailed(live, file, LOCAL_DISK_FULL_CODE);
      return staged;
    }
    const stageOne = async (file: PlannedFile) => {
      if (live.isStopping || this.#registry.isDisposed) return;
      try {
        const snapshot = await this.#snapshotOf(live.record, file);
        live.record.observed[file.index] = [snapshot.size, snapshot.mtime];
        staged.push({ ...file, snapshot });
      } catch (error) {
        const { code } = toStageError(error);
        // A session without a complete line yet is for the next time.
        if (code === "SOURCE_MISSING" || code === "SOURCE_INCOMPLETE") markOutcome(live, file, OUTCOMES.skipped);
        else markFailed(live, file, code);
      }
    };
    for (let from = 0; from < files.length; from += STAGED_AT_ONCE)
      await Promise.all(files.slice(from, from + STAGED_AT_ONCE).map(stageOne));
    return staged;
  }

  #snapshotOf({ importId, agent, home }: ImportRecord, { index, path, rel }: PlannedFile): Promise<Snapshot> {
    return this.#around.stager.stage(importId, index, { agent, home, path, rel });
  }

  /** Before a task goes on that was given copies earlier. Fails when they may have been masked by other rules. */
  async restage(live: LiveImport, files: BatchFiles): Promise<void> {
    try {
      await this.#around.stager.ensureCurrentRules();
    } catch (error) {
      if (live.isCancelling) return;
      const { code, message } = toStageError(error);
      const why = `its copies could not be checked against the current masking rules (${message})`;
      throw new AgentContextError(code, `the upload task was not resumed: ${why}; continue tries again`);
    }
    for (const file of files.values()) {
      if (live.isCancelling || this.#registry.isDisposed) return;
      if (isOpen(live, file)) await this.#snapshotOf(live.record, file).catch(() => {});
    }
  }

  /** Files that the device has already, though nobody could tell: they aren't sent a second time. */
  async adoptArrived(live: LiveImport, files: readonly Upload[], api: ContextImportApi): Promise<Upload[]> {
    const entries = [];
    for (const { rel, snapshot } of files) {
      const { path, size, mtime } = snapshot;
      entries.push({ rel, size, mtime, sha256: await digestOf(path) });
    }
    const { results } = await api.compare(live.record.sourceId, entries);
    const arrived = new Set(results.flatMap(({ rel, action }) => (action === "unchanged" ? [rel] : [])));
    return files.filter((file) => {
      if (arrived.has(file.rel)) markOutcome(live, file, OUTCOMES.done);
      return !arrived.has(file.rel);
    });
  }

  /** Leaves out what has gone from this computer. Answers how many files that were. */
  async skipVanished(live: LiveImport, files: readonly PlannedFile[]): Promise<number> {
    const first = await this.#probe(files);
    // A file that is being replaced isn't there for a moment.
    if (first.missing.length) await live.rest(this.#around.timing.vanishRecheckMs);
    const second = await this.#probe(first.missing);
    for (const file of [...first.unreadable, ...second.unreadable])
      if (live.outcomes.outcome(file.index) === OUTCOMES.failed) markFailed(live, file, SOURCE_UNREADABLE_CODE);
    for (const file of second.missing) markOutcome(live, file, OUTCOMES.skipped);
    return second.missing.length;
  }

  async #probe(files: readonly PlannedFile[]) {
    const found = { missing: [] as PlannedFile[], unreadable: [] as PlannedFile[] };
    for (let from = 0; from < files.length; from += VANISH_PROBE_CONCURRENCY) {
      const slice = files.slice(from, from + VANISH_PROBE_CONCURRENCY);
      const states = await Promise.all(slice.map(({ path }) => stateOf(path)));
      for (const [at, state] of states.entries()) if (state) found[state].push(slice[at] as PlannedFile);
    }
    return found;
  }

  /** Whether the batch needs its task no more: all is done, or the rest goes under a new reference. */
  settleVanished(live: LiveImport, batch: ImportBatch, files: BatchFiles, vanished: number, swept: boolean): boolean {
    if (!vanished && !batch.rekeyPending) return false;
    const { pending, failed } = countOf(live, files);
    if (!pending && !failed) {
      batch.status = "done";
      delete batch.rekeyPending;
      return true;
    }
    batch.rekeyPending = true;
    // What is only believed to be waiting may have arrived already.
    if (!pending || !swept) return false;
    rekey(batch);
    return true;
  }
}

/** From now on it is another batch to the transfers. The old reference is never used again. */
export function rekey(batch: ImportBatch): void {
  const fresh = { taskId: null, engine: null, clientRef: null, targetDir: null, status: "pending" } as const;
  Object.assign(batch, fresh, { attempt: batch.attempt + 1 });
  delete batch.rekeyPending;
}

async function stateOf(path: string): Promise<"missing" | "unreadable" | undefined> {
  try {
    return (await lstat(path)).isFile() ? undefined : "unreadable";
  } catch (error) {
    return ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "") ? "missing" : "unreadable";
  }
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(path), hash);
  return hash.digest("hex");
}
