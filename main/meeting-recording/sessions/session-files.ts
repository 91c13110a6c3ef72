import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { removeFile } from "#platform/remove-file.ts";
import { type Reader, readJson } from "#shared/readers.ts";
import { sessionId } from "#shared/recordings.ts";

const DISCARDED = ".discarded";
/** Where sound is that is still being copied. What a killed run has left of it is no recording. */
export const unfinishedOf = (audio: string): string => `${audio}.new`;

/** The folder of all recordings, with one below it for each. Only this user may look into them. */
export class SessionFiles {
  readonly root: string;
  readonly #discarded = new Set<string>();
  /** Made by this run, which knows all that there is to know of them. */
  readonly #made = new Set<string>();

  constructor(root: string) {
    this.root = root;
  }

  folder = (id: string): string => join(this.root, id);
  owner = (id: string): string => join(this.root, id, "owner.json");
  manifest = (id: string): string => join(this.root, id, "manifest.json");
  audio = (id: string): string => join(this.root, id, "audio");

  async create(id: string): Promise<void> {
    this.#made.add(id);
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    await mkdir(this.folder(id), { mode: 0o700 });
  }

  /**
   * From now on it is no recording any more, also when the disk keeps a part of it, and also for the next run. Fails while
   * the disk is away, for then it still has all of it.
   */
  async remove(id: string): Promise<void> {
    this.#discarded.add(id);
    const mark = this.folder(id) + DISCARDED;
    await writeFile(mark, "", { mode: 0o600 }).catch(() => {});
    await rm(this.folder(id), { recursive: true, force: true, maxRetries: 3 });
    await readdir(this.root);
    await removeFile(mark);
  }

  isDiscarded = (id: string): boolean => this.#discarded.has(id);
  isMade = (id: string): boolean => this.#made.has(id);

  /** The oldest first. */
  async list(): Promise<string[]> {
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    const entries = await readdir(this.root, { withFileTypes: true });
    for (const { name } of entries) {
      const left = name.endsWith(DISCARDED) && sessionId(name.slice(0, -DISCARDED.length));
      if (left) await this.remove(left).catch(() => {});
    }
    const all = entries.filter((entry) => entry.isDirectory() && sessionId(entry.name) !== undefined);
    for (const { name } of all)
      if (!this.#made.has(name) && existsSync(unfinishedOf(this.audio(name)))) await this.remove(name).catch(() => {});
    const folders = all.filter(({ name }) => !this.isDiscarded(name));
    const ages = await Promise.all(
      folders.map(async ({ name }) => ({
        name,
        born: (await stat(this.folder(name)).catch(() => undefined))?.birthtimeMs ?? 0,
      })),
    );
    return ages.toSorted((a, b) => a.born - b.born || (a.name < b.name ? -1 : 1)).map(({ name }) => name);
  }

  async read<T>(path: string, reader: Reader<T>): Promise<T | undefined> {
    return readJson(await readFile(path, "utf8"), reader);
  }

  /** Size of the sound; undefined when there is no such file. */
  async audioSize(id: string): Promise<{ bytes: number; changedAt: number } | undefined> {
    const found = await stat(this.audio(id));
    return found.isFile() ? { bytes: found.size, changedAt: found.mtimeMs } : undefined;
  }
}
