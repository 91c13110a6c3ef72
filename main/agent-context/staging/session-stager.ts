import { createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, statfs } from "node:fs/promises";
import { uptime } from "node:os";
import { join } from "node:path";
import { BoundedMap } from "#shared/bounded-map.ts";
import { InTurn } from "#shared/in-turn.ts";
import { isRecord } from "#shared/readers.ts";
import { writeAtomic, writeJsonAtomic } from "../../files/atomic-file.ts";
import { isBelow } from "../../files/is-within.ts";
import type { Copied, SnapshotSource } from "./snapshot.ts";
import { StageError, toStageError } from "./stage-error.ts";
import { StagingThread } from "./staging-thread.ts";

export type Snapshot = { path: string; size: number; mtime: number };

/** Rises whenever other things are masked, so that no copy of an earlier build is ever sent. */
const RULES_VERSION = "10";
const RULES_FILE = "rules-version";
/** When this computer was started. Copies from before may have lost their content with the power. */
const START_FILE = "computer-start";
const CLOCK_SHIFT_MS = 60_000;
const SIZES_FILE = "unpacked-sizes.json";
const PROOFS = "proofs";
const OWN_FILES = [RULES_FILE, START_FILE, SIZES_FILE, PROOFS];
const MOST_SIZES = 20_000;
const RESERVE = 256 * 1024 * 1024;

const freeSpace = async (folder: string): Promise<number> => {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
};
const folderNameOf = (importId: string) => createHash("sha256").update(importId).digest("hex");
const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});

/** Keeps masked copies of sessions and settings. Only these are ever handed to a transfer. */
export class SessionStager {
  readonly #root: string;
  readonly #freeSpace: typeof freeSpace;
  readonly #thread = new StagingThread();
  readonly #turns = new InTurn();
  #rules: Promise<void> | undefined;
  #sizes: Promise<Map<string, number>> | undefined;
  #sizesChanged = false;

  constructor(root: string, free = freeSpace) {
    this.#root = root;
    this.#freeSpace = free;
  }

  pathFor(importId: string, index: number): string {
    return join(this.#root, folderNameOf(importId), String(index));
  }

  owns(candidate: string): boolean {
    return isBelow(this.#root, candidate);
  }

  /** The copy of one file. Once it is there it stays as it is, whatever happens to the file. */
  stage(importId: string, index: number, source: SnapshotSource): Promise<Snapshot> {
    const path = this.pathFor(importId, index);
    return this.#turns.run(path, async () => {
      await this.ensureCurrentRules();
      const there = await stat(path).catch(() => undefined);
      if (there?.isFile()) return { path, size: there.size, mtime: Math.floor(there.mtimeMs / 1000) };
      const { size, mtime } = await this.#copy(source, path);
      return { path, size, mtime };
    });
  }

  /** What the copy would be now; undefined when there can be none. */
  async proof(source: SnapshotSource): Promise<Copied | undefined> {
    const path = join(this.#root, PROOFS, randomBytes(8).toString("hex"));
    try {
      return await this.#copy(source, path);
    } catch {
      return undefined;
    } finally {
      await remove(path);
    }
  }

  async #copy(source: SnapshotSource, path: string): Promise<Copied> {
    try {
      await mkdir(join(path, ".."), { recursive: true, mode: 0o700 });
    } catch (error) {
      throw toStageError(error);
    }
    return this.#thread.copy(source, path);
  }

  /** Refuses what would leave the user's disk with too little room. */
  async ensureSpace(bytes: number): Promise<void> {
    let free: number;
    try {
      await mkdir(this.#root, { recursive: true, mode: 0o700 });
      free = await this.#freeSpace(this.#root);
    } catch {
      return;
    }
    if (free < bytes + RESERVE) throw new StageError("LOCAL_DISK_FULL", "not enough free space for the snapshots");
  }

  async release(importId: string, indices: readonly number[]): Promise<void> {
    await Promise.all(indices.map((index) => remove(this.pathFor(importId, index))));
  }

  async releaseImport(importId: string): Promise<void> {
    await remove(join(this.#root, folderNameOf(importId)));
  }

  /** Removes what no import needs any more, and what was left unfinished. For the start, before anything is copied. */
  async sweep(keep: readonly string[]): Promise<void> {
    // Where nothing was ever copied, nothing is made now.
    if (!(await stat(this.#root).catch(() => undefined))) return;
    await this.ensureCurrentRules().catch(() => {});
    const kept = new Set(keep.map(folderNameOf));
    for (const name of await readdir(this.#root).catch(() => [])) {
      const path = join(this.#root, name);
      if (name !== PROOFS && OWN_FILES.includes(name)) continue;
      if (!kept.has(name)) await remove(path);
      else
        for (const file of await readdir(path).catch(() => []))
          if (file.endsWith(".tmp")) await remove(join(path, file));
    }
  }

  /** From here on nothing is left that was masked by other rules. */
  async ensureCurrentRules(): Promise<void> {
    try {
      await (this.#rules ??= this.#checkRules());
    } catch (error) {
      this.#rules = undefined;
      const { code, message } = toStageError(error);
      throw new StageError(code === "LOCAL_DISK_FULL" ? code : "STAGE_FAILED", message);
    }
  }

  async #checkRules(): Promise<void> {
    const file = join(this.#root, RULES_FILE);
    const version = await readFile(file, "utf8").catch(() => "");
    const started = Date.now() - uptime() * 1000;
    const known = Number(await readFile(join(this.#root, START_FILE), "utf8").catch(() => 0));
    if (version.trim() === RULES_VERSION && Math.abs(known - started) < CLOCK_SHIFT_MS) return;
    await mkdir(this.#root, { recursive: true, mode: 0o700 });
    for (const name of await readdir(this.#root))
      if (!OWN_FILES.includes(name)) await rm(join(this.#root, name), { recursive: true, maxRetries: 5 });
    await writeAtomic(join(this.#root, START_FILE), String(started));
    await writeAtomic(file, `${RULES_VERSION}\n`);
  }

  /** How long a packed session really is; null when nobody can tell, or when it is far too long. */
  async zstSize(path: string, { size, mtimeMs }: { size: number; mtimeMs: number }): Promise<number | null> {
    const sizes = await (this.#sizes ??= this.#loadSizes());
    const key = `${path}\n${size}\n${Math.floor(mtimeMs)}`;
    const known = sizes.get(key);
    if (known !== undefined) return known;
    const found = await this.#thread.unpackedSize(path).catch(() => null);
    if (found === null) return null;
    sizes.set(key, found);
    this.#sizesChanged = true;
    return found;
  }

  async #loadSizes(): Promise<Map<string, number>> {
    const sizes = new BoundedMap<string, number>(MOST_SIZES);
    try {
      const stored: unknown = JSON.parse(await readFile(join(this.#root, SIZES_FILE), "utf8"));
      const entries = isRecord(stored) && Array.isArray(stored["entries"]) ? (stored["entries"] as unknown[]) : [];
      for (const entry of entries) {
        const [key, size] = Array.isArray(entry) ? (entry as unknown[]) : [];
        if (typeof key === "string" && typeof size === "number" && size >= 0) sizes.set(key, size);
      }
    } catch {
      // They can be found out again.
    }
    return sizes;
  }

  async flushZstSizes(): Promise<void> {
    if (!this.#sizes || !this.#sizesChanged) return;
    this.#sizesChanged = false;
    const entries = [...(await this.#sizes)];
    await writeJsonAtomic(join(this.#root, SIZES_FILE), { version: 1, entries }).catch(() => {});
  }

  close(): void {
    this.#thread.close();
  }
}
