import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type DeviceFiles, RECYCLE } from "./device-files.ts";
import type { FileEntry } from "./entry.ts";
import { freePath, removeEntry, renameEntry } from "./folder.ts";
import { drawSmall } from "./drawn/draw.ts";
import { kindOf } from "./kinds.ts";
import { fileReply, typeOf } from "./media.ts";

/** Each deleted thing has a folder of its own, with the path that it had and the thing itself. */
const PATH = "path";
const ITEM = "item";

type Recycled = FileEntry & { id: string; original_path: string; deleted_at: number };

const binOf = (id: string) => `/${RECYCLE}/${id}`;
const placeIn = ({ root = "" }: DeviceFiles, ...names: string[]) => join(root, RECYCLE, ...names);

/** False when nothing was there. */
export async function recycleEntry(files: DeviceFiles, path: string): Promise<boolean> {
  const real = files.realPath(path);
  if (files.root === undefined || real === undefined || real === join(files.root) || !(await files.entry(path)))
    return false;
  const id = randomUUID();
  await mkdir(placeIn(files, id), { recursive: true });
  await writeFile(placeIn(files, id, PATH), path);
  return renameEntry(files, path, `${binOf(id)}/${ITEM}`);
}

/** What lies in a bin doesn't change, so each page of thousands needs no look at all of them. */
const known = new WeakMap<DeviceFiles, Map<string, Recycled>>();

export async function recycledEntries(files: DeviceFiles): Promise<Recycled[]> {
  const ids = files.root === undefined ? [] : await readdir(placeIn(files)).catch(() => []);
  const before = known.get(files);
  const entries = await Promise.all(ids.map(async (id) => before?.get(id) ?? (await recycled(files, id))));
  known.set(files, new Map(entries.flatMap((entry) => (entry ? [[entry.id, entry]] : []))));
  return entries.filter((entry) => entry !== undefined).toSorted((a, b) => b.deleted_at - a.deleted_at);
}

async function recycled(files: DeviceFiles, id: string): Promise<Recycled | undefined> {
  const original = await originalPath(files, id);
  const item = await files.entry(`${binOf(id)}/${ITEM}`);
  // The kind of a file hangs on its name, which only its old path tells.
  if (!item || original === undefined) return undefined;
  const deleted = await stat(placeIn(files, id, PATH));
  const deleted_at = Math.floor(deleted.mtimeMs / 1000);
  const filename = original.split("/").pop() ?? "";
  const file_type = item.is_dir ? item.file_type : kindOf(original);
  return { ...item, id, original_path: original, path: original, filename, file_type, deleted_at };
}

const originalPath = (files: DeviceFiles, id: string) =>
  readFile(placeIn(files, id, PATH), "utf8").catch(() => undefined);

/** What a deleted photo or film looks like. */
export async function recycledPicture(files: DeviceFiles, id: string, asked: Parameters<typeof fileReply>[1]) {
  const original = /^[\w-]+$/.test(id) ? await originalPath(files, id) : undefined;
  if (original === undefined) return undefined;
  const picture = await files.picture(`${binOf(id)}/${ITEM}`);
  if (picture) return { status: 200, headers: { "content-type": "image/jpeg" }, bytes: drawSmall(picture) };
  const reply = kindOf(original) === 1 ? await fileReply(placeIn(files, id, ITEM), asked) : undefined;
  return reply && { ...reply, headers: { ...reply.headers, "content-type": typeOf(original) } };
}

/** Where something else has taken the place, it comes back beside that. */
export async function restoreBeside(files: DeviceFiles, id: string): Promise<"restored" | "renamed" | "skipped"> {
  const original = await originalPath(files, id);
  if (original === undefined) return "skipped";
  const place = await freePath(files, original);
  if (!(await restoreEntry(files, id, place))) return "skipped";
  return place === original ? "restored" : "renamed";
}

/** False when it is gone, or something else has taken its place. */
export async function restoreEntry(files: DeviceFiles, id: string, place?: string): Promise<boolean> {
  const original = place ?? (await originalPath(files, id));
  if (original === undefined || !(await renameEntry(files, `${binOf(id)}/${ITEM}`, original))) return false;
  await rm(placeIn(files, id), { recursive: true, maxRetries: 5 });
  return true;
}

export async function purgeEntry(files: DeviceFiles, id: string): Promise<boolean> {
  return (await originalPath(files, id)) !== undefined && removeEntry(files, binOf(id));
}
