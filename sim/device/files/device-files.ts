import type { Stats } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join, posix } from "node:path";
import { InTurn } from "#shared/in-turn.ts";
import { measuresOf } from "./drawn/draw.ts";
import { DRAWN, type DrawnPictures } from "./drawn/drawn-pictures.ts";
import type { Picture } from "./drawn/plan.ts";
import { entryFrom, type FileEntry } from "./entry.ts";
import { kindOf } from "./kinds.ts";
import { nameHere, nameThere } from "./names-here.ts";
import { Rows } from "./rows.ts";

export const RECYCLE = ".recycle";
/** Who may use the files as a network folder. */
export const SHARE = ".share";
/** Parts of files that are still on their way. */
export const UPLOADS = ".uploads";
export const ALBUMS = ".albums";
/** Whom the user has named, and whether outside maps may be asked. */
export const PEOPLE = ".people";
export const MAP_CONSENT = ".map-consent";
/** Folders as they were, and the list of them. */
export const SNAPSHOTS = ".snapshots";
export const SNAPSHOT_LIST = ".snapshot-list";
/** Which firmware the device runs. */
export const FIRMWARE_STATE = ".firmware";
const KEPT = [ALBUMS, PEOPLE, MAP_CONSENT, SHARE, SNAPSHOT_LIST, FIRMWARE_STATE];
const HIDDEN = new Set([...KEPT, ...KEPT.map((name) => `${name}.new`), RECYCLE, UPLOADS, SNAPSHOTS, DRAWN]);
/** Two changes within this time may leave a folder with the same time. */
const CLOCK_STEP_MS = 20;

type Folder = {
  folders: Rows;
  files: Rows;
  /** Paths of the files that lie on the disk. */
  written: Set<string>;
  changedAt: number;
  isSettled: boolean;
};

/**
 * What lies on the device: files in a folder of this computer, and pictures that are only drawn. Names, sizes and times are
 * kept in order once a folder was asked for, so that a page of a hundred thousand costs no more than one of a hundred.
 */
export class DeviceFiles {
  /** The folder of this computer; a device without one has no files. */
  readonly root: string | undefined;
  readonly drawn: DrawnPictures | undefined;
  readonly #everything = new Rows();
  readonly #folders = new Map<string, Folder>();
  readonly #turns = new InTurn();

  constructor(root?: string, drawn?: DrawnPictures) {
    this.root = root;
    this.drawn = drawn;
  }

  /** Where a device path lies on this computer; undefined when it would leave the device's files. */
  realPath(path: string): string | undefined {
    const segments = path.split("/");
    if (this.root === undefined || !path.startsWith("/") || path.includes("\0")) return undefined;
    return segments.includes("..") || path.includes("\\") ? undefined : join(this.root, ...segments.map(nameHere));
  }

  /** What was written over a picture has taken its place. */
  async entry(path: string): Promise<FileEntry | undefined> {
    const found = await this.#stat(path);
    if (found) return entryFrom(path, found);
    const picture = this.drawn?.find(path);
    return picture && drawnEntry(path, picture);
  }

  /** The picture at this path that has no file. */
  async picture(path: string): Promise<Picture | undefined> {
    const picture = this.drawn?.find(path);
    return picture && !(await this.#stat(path)) ? picture : undefined;
  }

  /** A folder as it is now; undefined when there is none. */
  async folder(asked: string): Promise<Pick<Folder, "files" | "folders"> | undefined> {
    const path = posix.join("/", asked).replace(/(?<=.)\/$/, "");
    if (this.root === undefined) return path === "/" ? { files: new Rows(), folders: new Rows() } : undefined;
    const stats = await this.#stat(path);
    if (!stats?.isDirectory()) {
      this.#forget(path);
      return undefined;
    }
    const known = this.#folders.get(path);
    if (known?.isSettled && known.changedAt === stats.mtimeMs) return known;
    return this.#turns.run(path, () => this.#read(path));
  }

  /** All files, whatever folder they lie in. */
  async everything(below = "/"): Promise<Rows> {
    const folder = await this.folder(below);
    await Promise.all((folder?.folders.in("name") ?? []).map(({ path }) => this.everything(path)));
    return this.#everything;
  }

  /** The rows as their files are now: what is written into a file leaves no trace in its folder. */
  async asTheyAre(rows: readonly FileEntry[]): Promise<FileEntry[]> {
    const isWritten = ({ path }: FileEntry) => this.#folders.get(posix.dirname(path))?.written.has(path);
    const now = await Promise.all(rows.map(async (row) => (isWritten(row) ? this.update(row.path) : row)));
    return now.filter((row) => row !== undefined);
  }

  /** A file has come, gone or changed. */
  async update(path: string): Promise<FileEntry | undefined> {
    const entry = await this.entry(path);
    const rows = this.#folders.get(posix.dirname(path))?.files;
    const known = rows?.get(path);
    if (known && entry && known.size === entry.size && known.mtime === entry.mtime) return known;
    for (const each of rows ? [rows, this.#everything] : [])
      if (entry?.is_dir === false) each.put([entry]);
      else each.drop([path]);
    return entry;
  }

  async #stat(path: string): Promise<Stats | undefined> {
    const real = this.realPath(path);
    return real === undefined ? undefined : stat(real).catch(() => undefined);
  }

  async #read(path: string): Promise<Folder | undefined> {
    const begun = Date.now();
    const stats = await this.#stat(path);
    const names = (await readdir(this.realPath(path) ?? "").catch(() => undefined))?.map(nameThere);
    if (!stats || !names) return undefined;
    const inside = path === "/" ? path : `${path}/`;
    const found = await Promise.all(
      names
        .filter((name) => !HIDDEN.has(name))
        .map(async (name) => {
          const there = await this.#stat(inside + name);
          return there && entryFrom(inside + name, there);
        }),
    );
    const entries = found.filter((entry) => entry !== undefined);
    const files = entries.filter(({ is_dir }) => !is_dir);
    const written = new Set(files.map((entry) => entry.path));

    const before = this.#folders.get(path);
    const { files: rows, folders } = before ?? { files: new Rows(), folders: new Rows() };
    const lost = [...(before?.written ?? [])].filter((old) => !written.has(old));
    // Pictures without a file tell of their changes by themselves.
    const pictures = before
      ? []
      : [...(this.drawn?.in(path) ?? [])].map(([name, picture]) => drawnEntry(inside + name, picture));
    const come = [
      ...pictures.filter((picture) => !written.has(picture.path)),
      ...files.filter((file) => differs(file, rows.get(file.path))),
    ];
    for (const each of [rows, this.#everything]) {
      each.drop(lost);
      each.put(come);
    }
    const there = new Set(entries.map((entry) => entry.path));
    folders.drop([...folders.paths()].filter((old) => !there.has(old)));
    // Those of a folder that nobody had looked into are known here, too.
    for (const known of [...this.#folders.keys()].filter((each) => each !== path && each.startsWith(inside))) {
      const end = known.indexOf("/", inside.length);
      if (!there.has(end < 0 ? known : known.slice(0, end))) this.#forget(known);
    }
    folders.put(entries.filter((entry) => entry.is_dir && differs(entry, folders.get(entry.path))));

    const folder = {
      files: rows,
      folders,
      written,
      changedAt: stats.mtimeMs,
      isSettled: begun - stats.mtimeMs > CLOCK_STEP_MS,
    };
    this.#folders.set(path, folder);
    return folder;
  }

  #forget(path: string): void {
    for (const [known, { files }] of this.#folders) {
      if (known !== path && !known.startsWith(`${path}/`)) continue;
      this.#everything.drop(files.paths());
      this.#folders.delete(known);
    }
  }
}

const differs = (now: FileEntry, known: FileEntry | undefined) =>
  known?.size !== now.size || known.mtime !== now.mtime || known.is_dir !== now.is_dir;

function drawnEntry(path: string, picture: Picture): FileEntry {
  const { takenAt, changedAt } = picture;
  return {
    filename: posix.basename(path),
    path,
    is_dir: false,
    size: measuresOf(picture).size,
    file_type: kindOf(path),
    created_at: takenAt,
    updated_at: changedAt,
    mtime: changedAt,
  };
}
