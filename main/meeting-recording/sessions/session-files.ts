import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { type Reader, readJson } from "#shared/readers.ts";
import { sessionId } from "#shared/recordings.ts";

/** The folder of all recordings, with one below it for each. Only this user may look into them. */
export class SessionFiles {
  readonly root: string;

  constructor(root: string) {
    this.root = root;
  }

  folder = (id: string): string => join(this.root, id);
  owner = (id: string): string => join(this.root, id, "owner.json");
  manifest = (id: string): string => join(this.root, id, "manifest.json");
  audio = (id: string): string => join(this.root, id, "audio");

  async create(id: string): Promise<void> {
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    await mkdir(this.folder(id), { mode: 0o700 });
  }

  remove(id: string): Promise<void> {
    return rm(this.folder(id), { recursive: true, force: true, maxRetries: 3 });
  }

  /** The oldest first. */
  async list(): Promise<string[]> {
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    const folders = (await readdir(this.root, { withFileTypes: true })).filter(
      (entry) => entry.isDirectory() && sessionId(entry.name) !== undefined,
    );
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
