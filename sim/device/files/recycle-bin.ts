import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { entryOf, type FileEntry, realPath, RECYCLE } from "./folder.ts";

/** Each deleted thing has a folder of its own, with the path that it had and the thing itself. */
const PATH = "path";
const ITEM = "item";

type Recycled = FileEntry & { id: string; original_path: string };

/** False when nothing was there. */
export async function recycleEntry(folder: string | undefined, path: string): Promise<boolean> {
  const real = realPath(folder, path);
  if (folder === undefined || real === undefined || real === join(folder) || !(await entryOf(folder, path)))
    return false;
  const bin = join(folder, RECYCLE, randomUUID());
  await mkdir(bin, { recursive: true });
  await writeFile(join(bin, PATH), path);
  await rename(real, join(bin, ITEM));
  return true;
}

export async function recycledEntries(folder: string | undefined): Promise<Recycled[]> {
  const ids = folder === undefined ? [] : await readdir(join(folder, RECYCLE)).catch(() => []);
  const entries = await Promise.all(ids.map((id) => recycled(folder, id)));
  return entries.filter((entry) => entry !== undefined).toSorted((a, b) => b.updated_at - a.updated_at);
}

async function recycled(folder: string | undefined, id: string): Promise<Recycled | undefined> {
  const original = await originalPath(folder, id);
  const item = await entryOf(folder, `/${RECYCLE}/${id}/${ITEM}`);
  // The kind of a file hangs on its name, which only its old path tells.
  return item && original !== undefined
    ? { ...item, id, original_path: original, path: original, filename: original.split("/").pop() ?? "" }
    : undefined;
}

const originalPath = (folder: string | undefined, id: string) =>
  readFile(join(folder ?? "", RECYCLE, id, PATH), "utf8").catch(() => undefined);

/** False when it is gone, or something else has taken its place. */
export async function restoreEntry(folder: string | undefined, id: string): Promise<boolean> {
  const original = await originalPath(folder, id);
  const real = original === undefined ? undefined : realPath(folder, original);
  if (folder === undefined || real === undefined || (await entryOf(folder, original ?? ""))) return false;
  await mkdir(dirname(real), { recursive: true });
  await rename(join(folder, RECYCLE, id, ITEM), real);
  await rm(join(folder, RECYCLE, id), { recursive: true });
  return true;
}

export async function purgeEntry(folder: string | undefined, id: string): Promise<boolean> {
  if (folder === undefined || (await originalPath(folder, id)) === undefined) return false;
  await rm(join(folder, RECYCLE, id), { recursive: true });
  return true;
}
