import { cp, mkdir, readdir, rm, truncate, utimes, writeFile } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { rename } from "../../rename.ts";
import type { DeviceFiles } from "./device-files.ts";
import type { FileEntry } from "./entry.ts";
import { type Order, part } from "./rows.ts";

/** What lies in a file at first: its text, how it is made, or how long a log is that takes no room. */
export type FirstFile = string | (() => Uint8Array) | { logBytes: number };

/** Fills a new device; what already lies there stays as it is. */
export async function layFiles(device: DeviceFiles, files: Record<string, FirstFile> = {}): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    const real = device.realPath(path);
    if (real === undefined || (await device.entry(path))) continue;
    await mkdir(dirname(real), { recursive: true });
    const isLog = typeof content === "object";
    await writeFile(real, isLog ? "" : typeof content === "string" ? content : content());
    if (isLog) await truncate(real, content.logBytes);
  }
}

const YEARS_MS = 600 * 86_400_000;

/** As if people had changed a folder's files over two years, most of them lately. Returns when the last of them was. */
export async function ageFiles(folder: string, now = Date.now()): Promise<number> {
  let newest = 0;
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    const share = Buffer.from(entry.name).reduce((sum, byte) => (sum * 31 + byte) % 997, 7) / 997;
    const changed = entry.isDirectory() ? await ageFiles(path, now) : now - YEARS_MS * share ** 3;
    await utimes(path, changed / 1000, changed / 1000);
    newest = Math.max(newest, changed);
  }
  return newest || now;
}

export const realPath = (files: DeviceFiles, path: string): string | undefined => files.realPath(path);

export const entryOf = (files: DeviceFiles, path: string): Promise<FileEntry | undefined> => files.entry(path);

export type Page = { start: number; size: number; order?: Order; isFalling?: boolean; types?: number[] | undefined };

/** Folders first, then files, each in the wanted order; undefined when there is no such folder. */
export async function pageOf(
  files: DeviceFiles,
  path: string,
  { start, size, order = "name", isFalling = false, types }: Page,
): Promise<{ total: number; content: FileEntry[] } | undefined> {
  const folder = await files.folder(path);
  if (!folder) return undefined;
  const wanted = (rows: readonly FileEntry[]) =>
    types?.length ? rows.filter(({ file_type }) => types.includes(file_type)) : rows;
  // Folders have no size, and stay in the order of their names.
  const isSized = order === "size";
  const [above, below] = [wanted(folder.folders.in(isSized ? "name" : order)), wanted(folder.files.in(order))];
  const first = part(above, start, size, isFalling && !isSized);
  const rest = part(below, Math.max(start - above.length, 0), size - first.length, isFalling);
  return { total: above.length + below.length, content: await files.asTheyAre([...first, ...rest]) };
}

/** Folders first, then by name; undefined when there is no such folder. */
export async function listFolder(files: DeviceFiles, path: string): Promise<FileEntry[] | undefined> {
  const all = await pageOf(files, path, { start: 0, size: Infinity });
  return all?.content;
}

/** Everything below a folder, one after the other. */
export async function* walk(files: DeviceFiles, path: string): AsyncGenerator<FileEntry> {
  for (const found of (await listFolder(files, path)) ?? []) {
    yield found;
    if (found.is_dir) yield* walk(files, found.path);
  }
}

/** The same at once for whole folders, for whoever looks at all of them. */
export async function* foldersBelow(files: DeviceFiles, path: string): AsyncGenerator<readonly FileEntry[]> {
  const folder = await files.folder(path);
  if (!folder) return;
  const folders = folder.folders.in("name");
  yield [...folders, ...folder.files.in("name")];
  for (const below of folders) yield* foldersBelow(files, below.path);
}

export async function createFolder(files: DeviceFiles, path: string): Promise<FileEntry | undefined> {
  const real = files.realPath(path);
  if (real === undefined) return undefined;
  // Folders of agents come about with their first file.
  await mkdir(dirname(real), { recursive: true });
  await mkdir(real);
  return files.entry(path);
}

/** Puts a file or folder elsewhere, with all that lies in it. False when there is none, or its place is taken. */
export async function renameEntry(files: DeviceFiles, from: string, to: string): Promise<boolean> {
  return relocate(files, from, to, "move");
}

export async function copyEntry(files: DeviceFiles, from: string, to: string): Promise<boolean> {
  return relocate(files, from, to, "copy");
}

async function relocate(files: DeviceFiles, from: string, to: string, how: "move" | "copy"): Promise<boolean> {
  const [old, place] = [files.realPath(from), files.realPath(to)];
  const [entry, taken] = await Promise.all([files.entry(from), files.entry(to)]);
  if (!entry || taken || old === undefined || place === undefined || `${to}/`.startsWith(`${from}/`)) return false;
  await mkdir(dirname(place), { recursive: true });
  const picture = await files.picture(from);
  if (!picture) {
    const work = how === "move" ? rename(old, place) : cp(old, place, { recursive: true });
    const isDone = await work.then(
      () => true,
      () => false,
    );
    if (!isDone) return false;
  }
  // A picture that a file had taken the place of is gone for good.
  if (picture || entry.is_dir) files.drawn?.[how](from, to);
  else if (how === "move") files.drawn?.drop(from);
  await Promise.all([files.update(from), files.update(to)]);
  return true;
}

/** The path itself, or the next one beside it that no file has: "/a (1).txt". */
export async function freePath(files: DeviceFiles, path: string): Promise<string> {
  const end = extname(path);
  const stem = path.slice(0, path.length - end.length);
  let free = path;
  for (let at = 1; await files.entry(free); at++) free = `${stem} (${at})${end}`;
  return free;
}

/** Away for good. False when nothing was there. */
export async function removeEntry(files: DeviceFiles, path: string): Promise<boolean> {
  const real = files.realPath(path);
  if (files.root === undefined || real === undefined || real === join(files.root) || !(await files.entry(path)))
    return false;
  await rm(real, { recursive: true, force: true, maxRetries: 5 });
  files.drawn?.drop(path);
  await files.update(path);
  return true;
}
