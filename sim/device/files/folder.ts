import type { Stats } from "node:fs";
import { mkdir, readdir, rename, rm, stat, truncate, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { kindOf } from "./kinds.ts";

export const RECYCLE = ".recycle";
/** Parts of files that are still on their way. */
export const UPLOADS = ".uploads";
const HIDDEN: readonly string[] = [RECYCLE, UPLOADS];

/** What lies in a file at first: its text, how it is made, or how long a log is that takes no room. */
export type FirstFile = string | (() => Uint8Array) | { logBytes: number };

export type FileEntry = {
  filename: string;
  path: string;
  is_dir: boolean;
  size: number;
  file_type: number;
  created_at: number;
  updated_at: number;
  mtime: number;
};

/** A device path inside the folder that holds the device's files; undefined when it would leave it. */
export function realPath(folder: string | undefined, path: string): string | undefined {
  const segments = path.split("/");
  if (folder === undefined || !path.startsWith("/") || path.includes("\0")) return undefined;
  return segments.includes("..") || path.includes("\\") ? undefined : join(folder, ...segments);
}

/** Fills a new device; what already lies there stays as it is. */
export async function layFiles(folder: string, files: Record<string, FirstFile> = {}): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    const real = realPath(folder, path);
    if (real === undefined || (await entryOf(folder, path))) continue;
    await mkdir(dirname(real), { recursive: true });
    const isLog = typeof content === "object";
    await writeFile(real, isLog ? "" : typeof content === "string" ? content : content());
    if (isLog) await truncate(real, content.logBytes);
  }
}

export async function entryOf(folder: string | undefined, path: string): Promise<FileEntry | undefined> {
  const real = realPath(folder, path);
  const found = real === undefined ? undefined : await stat(real).catch(() => undefined);
  return found && entry(path, found);
}

function entry(path: string, stats: Stats): FileEntry {
  const is_dir = stats.isDirectory();
  const [created, changed] = [stats.birthtimeMs, stats.mtimeMs].map((ms) => Math.floor(ms / 1000));
  return {
    filename: basename(path),
    path,
    is_dir,
    size: is_dir ? 0 : stats.size,
    file_type: is_dir ? 0 : kindOf(path),
    created_at: created ?? 0,
    updated_at: changed ?? 0,
    mtime: changed ?? 0,
  };
}

/** Folders first, then by name; undefined when there is no such folder. A device without files has an empty root. */
export async function listFolder(folder: string | undefined, path: string): Promise<FileEntry[] | undefined> {
  if (folder === undefined && path === "/") return [];
  const real = realPath(folder, path);
  const names = real === undefined ? undefined : await readdir(real).catch(() => undefined);
  if (!names) return undefined;
  const inside = path.endsWith("/") ? path : `${path}/`;
  const entries = await Promise.all(
    names.filter((name) => !HIDDEN.includes(name)).map((name) => entryOf(folder, inside + name)),
  );
  return entries
    .filter((known) => known !== undefined)
    .toSorted((a, b) => Number(b.is_dir) - Number(a.is_dir) || a.filename.localeCompare(b.filename));
}

/** Everything below a folder, one after the other. */
export async function* walk(folder: string | undefined, path: string): AsyncGenerator<FileEntry> {
  for (const found of (await listFolder(folder, path)) ?? []) {
    yield found;
    if (found.is_dir) yield* walk(folder, found.path);
  }
}

export async function createFolder(folder: string | undefined, path: string): Promise<FileEntry | undefined> {
  const real = realPath(folder, path);
  if (real === undefined) return undefined;
  // Folders of agents come about with their first file.
  await mkdir(dirname(real), { recursive: true });
  await mkdir(real);
  return entryOf(folder, path);
}

/** False when nothing was there to rename, or the new name is taken. */
export async function renameEntry(folder: string | undefined, from: string, to: string): Promise<boolean> {
  const [old, renamed] = [realPath(folder, from), realPath(folder, to)];
  if (old === undefined || renamed === undefined || (await entryOf(folder, to))) return false;
  return rename(old, renamed).then(
    () => true,
    () => false,
  );
}

/** The path itself, or the next one beside it that no file has: "/a (1).txt". */
export async function freePath(folder: string | undefined, path: string): Promise<string> {
  const end = extname(path);
  const stem = path.slice(0, path.length - end.length);
  let free = path;
  for (let at = 1; await entryOf(folder, free); at++) free = `${stem} (${at})${end}`;
  return free;
}

/** Away for good. False when nothing was there. */
export async function removeEntry(folder: string | undefined, path: string): Promise<boolean> {
  const real = realPath(folder, path);
  if (folder === undefined || real === undefined || real === join(folder) || !(await entryOf(folder, path)))
    return false;
  await rm(real, { recursive: true });
  return true;
}
