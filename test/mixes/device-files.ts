import { mkdtempSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, posix } from "node:path";
import { randomFrom } from "#shared/random.ts";
import { DeviceFiles } from "#sim/device/files/device-files.ts";
import { CAMERA_FOLDER, DrawnPictures } from "#sim/device/files/drawn/drawn-pictures.ts";
import { copyEntry, createFolder, freePath, listFolder, removeEntry, renameEntry } from "#sim/device/files/folder.ts";
import { recycledEntries, recycleEntry, restoreEntry } from "#sim/device/files/recycle-bin.ts";
import type { Mix } from "./run.ts";

const STEPS = 60;
const NOW = Date.UTC(2026, 5, 1);

/** Files and drawn pictures of the simulated device are moved, copied, written, deleted and brought back in every order. */
export const mix: Mix = {
  times: 100,
  play: async (seed, print) => {
    const root = mkdtempSync(join(tmpdir(), "mix-"));
    try {
      return await play(root, seed, print);
    } finally {
      rmSync(root, { recursive: true });
    }
  },
};

/** Sizes by path; a folder has none. */
type Expected = Map<string, number | "folder">;

async function play(root: string, seed: number, print: ((line: string) => void) | undefined) {
  const random = randomFrom(seed);
  const begin = () => new DeviceFiles(root, new DrawnPictures(root, 12, NOW));
  let files = begin();
  const expected: Expected = new Map();
  for (let at = CAMERA_FOLDER; at !== "/"; at = posix.dirname(at)) expected.set(at, "folder");
  for (const { path, size } of (await listFolder(files, CAMERA_FOLDER)) ?? []) expected.set(path, size);
  const deleted: { path: string; items: Expected }[] = [];

  const pick = <T>(from: readonly T[]): T | undefined => from[random(from.length)];
  const below = (path: string) =>
    new Map([...expected].filter(([known]) => known === path || known.startsWith(`${path}/`)));
  const put = (items: Expected, from: string, to: string) => {
    for (const [path, size] of items) expected.set(to + path.slice(from.length), size);
  };
  const take = (items: Expected) => {
    for (const path of items.keys()) expected.delete(path);
  };
  const folder = () => pick([...expected].flatMap(([path, size]) => (size === "folder" ? path : []))) ?? "/data";
  const anything = () => pick([...expected.keys()].filter((path) => path !== "/data"));

  const steps: Record<string, () => Promise<unknown>> = {
    write: async () => {
      const text = "x".repeat(random(9));
      const old = pick([...expected].flatMap(([path, size]) => (size === "folder" ? [] : path)));
      const path = random(2) && old ? old : `${folder()}/written ${random(4)}.txt`;
      if (expected.get(path) === "folder") return;
      await writeFile(files.realPath(path) ?? "", text);
      expected.set(path, text.length);
      if (random(2)) await files.update(path);
    },
    make: async () => {
      const path = `${folder()}/folder ${random(4)}`;
      if (expected.has(path)) return;
      await createFolder(files, path);
      expected.set(path, "folder");
    },
    relocate: async () => {
      const [from, isCopy] = [anything(), random(2) === 0];
      if (!from) return undefined;
      const to = await freePath(files, `${folder()}/${posix.basename(from)}`);
      const isInside = `${to}/`.startsWith(`${from}/`);
      const isDone = await (isCopy ? copyEntry : renameEntry)(files, from, to);
      if (isDone === isInside) return `${from} to ${to}: ${isDone}`;
      const items = below(from);
      if (isDone && !isCopy) take(items);
      if (isDone) put(items, from, to);
      return undefined;
    },
    delete: async () => {
      const path = anything();
      if (!path) return undefined;
      const items = below(path);
      if (!(await (random(3) ? recycleEntry : removeEntry)(files, path))) return `${path} can't be deleted`;
      take(items);
      deleted.push({ path, items });
      return undefined;
    },
    restore: async () => {
      const item = pick(await recycledEntries(files));
      const known = deleted.filter(({ path }) => path === item?.path);
      // Of two that had the same path nobody can say here which one it was.
      if (!item || known.length !== 1 || !known[0]) return;
      const isFree = !expected.has(item.path);
      if ((await restoreEntry(files, item.id)) !== isFree) return `${item.path} was brought back: ${!isFree}`;
      if (!isFree) return;
      put(known[0].items, item.path, item.path);
      for (let at = posix.dirname(item.path); at !== "/"; at = posix.dirname(at)) expected.set(at, "folder");
      deleted.splice(deleted.indexOf(known[0]), 1);
      return undefined;
    },
    restart: async () => void (files = begin()),
  };

  for (let count = 0; count < STEPS; count++) {
    const name = pick(["write", "make", "relocate", "relocate", "delete", "restore", "restart"]) ?? "";
    const refused = await steps[name]?.();
    print?.(`${name.padEnd(9)} ${expected.size} there`);
    const wrong = (refused as string | undefined) ?? (await whatIsWrong(files, expected));
    if (wrong) return `step ${count}, ${name}: ${wrong}`;
  }
  return undefined;
}

async function whatIsWrong(files: DeviceFiles, expected: Expected): Promise<string | undefined> {
  const found: string[] = [];
  const look = async (folder: string): Promise<void> => {
    for (const { path, is_dir, size } of (await listFolder(files, folder)) ?? []) {
      found.push(`${path} ${is_dir ? "folder" : size}`);
      if (is_dir) await look(path);
    }
  };
  await look("/");
  const wanted = [...expected].map(([path, size]) => `${path} ${size}`);
  const different = [
    ...wanted.filter((line) => !found.includes(line)).map((line) => `missing: ${line}`),
    ...found.filter((line) => !wanted.includes(line)).map((line) => `too much: ${line}`),
  ];
  if (different.length) return different.slice(0, 5).join(", ");
  const all = (await files.everything()).in("size").map(({ path }) => path);
  const listed = [...expected].flatMap(([path, size]) => (size === "folder" ? [] : path));
  return all.toSorted().join() === listed.toSorted().join()
    ? undefined
    : `the index has ${all.length} of ${listed.length}`;
}
