import { createHash, randomUUID } from "node:crypto";
import { cp, mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, posix } from "node:path";
import { InTurn } from "#shared/in-turn.ts";
import { count, filledText, flag, list, oneOf, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { rename } from "../../rename.ts";
import { type Device, keptFor } from "../device.ts";
import { PowerLost } from "../power.ts";
import { SNAPSHOT_LIST, SNAPSHOTS } from "./device-files.ts";
import { listFolder } from "./folder.ts";
import { hiddenJson } from "./hidden-json.ts";
import { kindOf } from "./kinds.ts";
import { nameHere, nameThere } from "./names-here.ts";

const snapshot = record({
  id: filledText(64),
  target_id: filledText(64),
  /** The folder that it shows. */
  path: filledText(4096),
  /** Where its files lie. Several may share them, as nothing had changed in between. */
  tree: filledText(64),
  type: oneOf("auto", "manual", "first", "pre-restore"),
  taken_at: count,
  size: count,
  description: or(text(4096), ""),
  keep_forever: or(flag, false),
});
export type Snapshot = ReadBy<typeof snapshot>;

const state = record({
  enabled: flag,
  /** Folders that are left out. */
  off: list(filledText(64)),
  mode: oneOf("daily", "weekly", "monthly"),
  payload: text(4096),
  isSeeded: flag,
  snapshots: list(snapshot),
  /** A restore whose files are all there, but not yet in their place. It is finished whatever happens. */
  moving: optional(record({ next: text(200), old: text(200), path: text(8192) })),
});

const HOUR = 3600;
/** How long ago the device took the ones that a new home already has. */
const TAKEN_BEFORE = [5, 11, 29, 24 * 8];
/** Lay in the folder then, and has been deleted since. */
const GONE = { name: "Spare keys.txt", text: "One set is with Ada, the other one in the shed behind the paint.\n" };

export type SnapshotTask = {
  id: string;
  status: "running" | "done" | "failed";
  error_code?: number;
  error_message?: string;
};
type Target = { id: string; name: string; path: string; detached: boolean };

const TOO_FULL = 62_028;
export class NoRoom extends Error {}

const idOf = (path: string) => createHash("sha1").update(path).digest("hex").slice(0, 12);

/** The folders of a device as they were, by content. Pictures that are only drawn aren't part of them. */
export class Snapshots {
  readonly tasks = new Map<string, SnapshotTask>();
  readonly #device: Device;
  readonly #kept;
  readonly #turns = new InTurn();
  #begun = 1;

  constructor(device: Device) {
    this.#device = device;
    this.#kept = hiddenJson(device.files, SNAPSHOT_LIST, state, () => ({
      enabled: true,
      off: [],
      mode: "daily" as const,
      payload: JSON.stringify({ interval: "6h", startTime: "00:00" }),
      isSeeded: false,
      snapshots: [],
    }));
    device.power.onReturn(() => {
      const finish = async () => {
        this.#begun = device.power.starts;
        await this.#settle();
      };
      // The plug may be pulled again.
      this.#turns.run("work", finish).catch(() => {});
    });
  }

  get state() {
    return this.#kept.value;
  }

  save(): void {
    this.#kept.save();
  }

  /** Newest first. */
  async all(): Promise<Snapshot[]> {
    await this.#turns.run("seed", () => this.#seed());
    // Two may have been taken within the same second.
    return this.state.snapshots.toReversed().toSorted((a, b) => b.taken_at - a.taken_at);
  }

  /** The user's folders, and those that are gone but can be brought back. */
  async targets(): Promise<Target[]> {
    const { files } = this.#device;
    const own = (await listFolder(files, "/data/user")) ?? (await listFolder(files, "/")) ?? [];
    const there = own
      .filter(({ is_dir }) => is_dir)
      .map(({ path, filename }) => ({ id: idOf(path), name: filename, path, detached: false }));
    const known = new Set(there.map(({ id }) => id));
    const gone = new Map(
      this.state.snapshots
        .filter(({ target_id }) => !known.has(target_id))
        .map(({ target_id: id, path }) => [id, { id, name: posix.basename(path), path, detached: true }]),
    );
    return [...there, ...gone.values()];
  }

  /** A task that the device works on by itself. Whoever asked may go. */
  begin(work: () => Promise<unknown>): string {
    const task: SnapshotTask = { id: randomUUID(), status: "running" };
    this.tasks.set(task.id, task);
    const start = async () => {
      this.#begun = this.#device.power.starts;
      await work();
    };
    void this.#turns.run("work", start).then(
      () => (task.status = "done"),
      (error: unknown) => {
        task.status = "failed";
        if (error instanceof NoRoom) task.error_code = TOO_FULL;
        if (error instanceof PowerLost) task.error_message = "interrupted by a power failure";
      },
    );
    return task.id;
  }

  quiet(): Promise<void> {
    return this.#turns.run("work", () => Promise.resolve());
  }

  /** A whole one or none: it counts only once all its files are there. */
  async take(id: string, target: Pick<Target, "id" | "path">, type: Snapshot["type"]): Promise<Snapshot> {
    const real = this.#device.files.realPath(target.path) ?? "";
    const size = await sizeOf(real);
    if (size > this.#device.room) throw new NoRoom();
    this.#step();
    await cp(real, this.#place(id), { recursive: true, preserveTimestamps: true });
    this.#step();
    const taken = {
      id,
      target_id: target.id,
      path: target.path,
      tree: id,
      type,
      taken_at: this.#now(),
      size,
      description: "",
      keep_forever: false,
    };
    this.state.snapshots.push(taken);
    this.save();
    return taken;
  }

  async delete(ids: readonly string[]): Promise<void> {
    this.#step();
    const gone = this.state.snapshots.filter(({ id }) => ids.includes(id));
    this.state.snapshots = this.state.snapshots.filter(({ id }) => !ids.includes(id));
    this.save();
    const needed = new Set(this.state.snapshots.map(({ tree }) => tree));
    for (const { tree } of gone) {
      this.#step();
      if (!needed.has(tree)) await rm(this.#place(tree), { recursive: true, force: true, maxRetries: 5 });
    }
  }

  /** The folder, or one thing in it, is as before or as in the snapshot, never half. */
  async restore(from: Snapshot, preRestoreId: string, inside: string): Promise<void> {
    const { files } = this.#device;
    const [source, real] = [this.realPath(from, inside), files.realPath(posix.join(from.path, inside))];
    if (source === undefined || real === undefined) throw new Error("there is no such place");
    const isThere = await stat(files.realPath(from.path) ?? "").catch(() => undefined);
    if (isThere) await this.take(preRestoreId, { id: from.target_id, path: from.path }, "pre-restore");
    this.#step();
    const [next, old] = [`${preRestoreId}.next`, `${preRestoreId}.old`];
    await cp(source, this.#place(next), { recursive: true, preserveTimestamps: true });
    this.#step();
    this.state.moving = { next, old, path: posix.join(from.path, inside) };
    this.save();
    await this.#settle();
  }

  /** Puts what was brought back into its place, also when the power was gone in between. */
  async #settle(): Promise<void> {
    const { moving } = this.state;
    const { files } = this.#device;
    const real = moving && files.realPath(moving.path);
    if (!moving || real === undefined) return;
    const [next, old] = [this.#place(moving.next), this.#place(moving.old)];
    await mkdir(dirname(real), { recursive: true });
    const isWaiting = await stat(next).catch(() => undefined);
    if (isWaiting && !(await stat(old).catch(() => undefined))) await rename(real, old).catch(() => {});
    this.#step();
    if (isWaiting) await rename(next, real);
    this.#step();
    await rm(old, { recursive: true, force: true, maxRetries: 5 });
    delete this.state.moving;
    this.save();
    await files.update(moving.path);
  }

  /** Where a thing of a snapshot lies on this computer; undefined outside of it. */
  realPath({ tree }: Snapshot, inside: string): string | undefined {
    const segments = inside.split("/");
    return segments.includes("..") || /[\\\0]/.test(inside)
      ? undefined
      : join(this.#place(tree), ...segments.map(nameHere));
  }

  async entries(of: Snapshot, inside: string) {
    const folder = this.realPath(of, inside);
    const names = folder === undefined ? undefined : await readdir(folder).catch(() => undefined);
    if (folder === undefined || !names) return undefined;
    const found = await Promise.all(
      names.map(async (kept) => {
        const name = nameThere(kept);
        const there = await stat(join(folder, kept));
        const is_dir = there.isDirectory();
        return {
          name,
          path: posix.join("/", inside, name),
          is_dir,
          size: is_dir ? 0 : there.size,
          file_type: is_dir ? 0 : kindOf(posix.join(of.path, inside, name)),
          mtime: Math.floor(there.mtimeMs / 1000),
        };
      }),
    );
    return found.toSorted((a, b) => Number(b.is_dir) - Number(a.is_dir) || a.name.localeCompare(b.name));
  }

  async #seed(): Promise<void> {
    if (this.state.isSeeded || this.#device.files.root === undefined) return;
    this.state.isSeeded = true;
    for (const target of await this.targets()) {
      const first = await this.take(randomUUID(), target, "first").catch(() => undefined);
      if (!first) continue;
      await writeFile(join(this.#place(first.tree), GONE.name), GONE.text);
      first.size += GONE.text.length;
      const [last = 0, ...newer] = TAKEN_BEFORE.toReversed();
      first.taken_at -= last * HOUR;
      for (const hours of newer)
        this.state.snapshots.push({ ...first, id: randomUUID(), type: "auto", taken_at: this.#now() - hours * HOUR });
    }
    this.save();
  }

  #step(): void {
    this.#device.power.step(this.#begun);
  }

  #now(): number {
    return Math.floor(Date.now() / 1000);
  }

  #place(name: string): string {
    return join(this.#device.files.root ?? "", SNAPSHOTS, name);
  }
}

export const snapshotsOf = keptFor((device) => new Snapshots(device));

/** What lies below a folder of this computer. */
export async function sumBelow(path: string): Promise<{ files: number; folders: number; bytes: number }> {
  const sum = { files: 0, folders: 0, bytes: 0 };
  for (const entry of await readdir(path, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) sum.folders++;
    else {
      sum.files++;
      sum.bytes += (await stat(join(entry.parentPath, entry.name))).size;
    }
  }
  return sum;
}

const sizeOf = async (path: string): Promise<number> => (await sumBelow(path)).bytes;
