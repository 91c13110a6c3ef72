import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join, posix } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { SameNamePolicy } from "#shared/device-files.ts";
import { randomFrom } from "#shared/random.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { useFileClipboardStore } from "./clipboard.ts";
import { runStreamDelete } from "./deletion.ts";
import { createDefaultFolder, pasteClipboardInto, renameEntry } from "./file-operations.ts";
import { useFileConflictChooserStore } from "./name-conflicts.ts";
import { uploadBrowserFiles } from "./page-uploads.ts";

const STEPS = 25;
/** `npm run mixes -- files` plays many more, or one alone. */
const seeds = process.env["FILES_MIX"]?.split(",").map(Number) ?? [1, 2];

/** Every content that lies on the device, by the folder that holds it; "bin" for what was deleted. */
type Held = string[];

test.each(seeds)("no content is lost or doubled, whatever goes wrong on the way: mix %i", async (seed) => {
  const random = randomFrom(seed);
  const pick = <T,>(from: readonly T[]): T => from[random(from.length)]!;
  const { client, device, files } = await clientForTest();
  for (const folder of ["A", "B", "C"]) await mkdir(join(files, "data/user", folder), { recursive: true });

  const filesIn = async (real: string): Promise<string[]> => {
    const entries = await readdir(real, { withFileTypes: true, recursive: true }).catch(() => []);
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name).replaceAll("\\", "/"));
  };
  const held = async (): Promise<Held> => {
    const live = await filesIn(join(files, "data/user"));
    const bin = (await filesIn(join(files, ".recycle"))).filter((path) => !path.endsWith("/path"));
    const tell = async (path: string, at: string) => `${at}: ${await readFile(path, "utf8")}`;
    const all = [
      ...live.map((path) => tell(path, posix.dirname(path).slice(join(files, "data/user").length))),
      ...bin.map((path) => tell(path, "bin")),
    ];
    return (await Promise.all(all)).toSorted();
  };
  const list = async () =>
    (await filesIn(join(files, "data/user"))).map((path) => ({
      path: path.slice(files.length),
      folder: posix.dirname(path).slice(join(files, "data/user").length),
    }));
  const contentOf = (path: string) => readFile(join(files, path), "utf8");
  const entryOf = (path: string) => ({
    path,
    filename: posix.basename(path),
    is_dir: false,
    size: 0,
    file_type: 10,
    created_at: 0,
    updated_at: 0,
  });

  let answer: SameNamePolicy | null = null;
  onTestFinished(useFileConflictChooserStore.getState().attach());
  onTestFinished(
    useFileConflictChooserStore.subscribe(({ requests: [first], settle }) => first && settle(first.id, answer)),
  );
  let next = 0;
  /** Meets the request that changes something: it never runs, or runs and isn't answered. */
  const trouble = (request: string): "none" | "reset" | "lost-answer" => {
    const what = pick(["none", "none", "none", "reset", "lost-answer", "full disk"] as const);
    if (what === "full disk") device.fail(request, { status: 507, json: { code: 62_028, msg: "no space left" } });
    else if (what !== "none") device.fail(request, what);
    return what === "full disk" ? "reset" : what;
  };

  /** Work that reports while it runs may not have come far when its connection went. */
  const moved = async (before: Held, went: string, from: string, to: string): Promise<Held> => {
    if (went === "reset") return before;
    const after = [...before];
    after.splice(after.indexOf(from), 1, to);
    const hasStayed = went === "lost-answer" && (await held()).join("\n") === before.join("\n");
    return hasStayed ? before : after;
  };

  const steps = {
    upload: async (before: Held) => {
      const folder = pick(["A", "B", "C"]);
      const names = Array.from({ length: 1 + random(3) }, () => `${pick(["x", "y", "z"])}.txt`);
      const contents = names.map(() => `content ${next++}`);
      answer = pick(["keep_both", "overwrite", "skip", null] as const);
      const there = new Map(
        (await list()).filter((one) => one.folder === `/${folder}`).map((one) => [posix.basename(one.path), one.path]),
      );
      const asks = names.some((name, at) => there.has(name) || names.indexOf(name) !== at);
      const went = trouble("POST /api/v1/file/upload");
      const expected = [...before];
      let isFirst = true;
      for (const [at, name] of names.entries()) {
        const [old, isRepeated] = [there.get(name), names.indexOf(name) !== at];
        if (asks && answer === null) break;
        if (asks && answer === "skip" && (old || isRepeated)) continue;
        const hasMet = isFirst && went === "reset";
        isFirst = false;
        if (hasMet) continue;
        if (answer === "overwrite" && old && !isRepeated)
          expected.splice(expected.indexOf(`/${folder}: ${await contentOf(old)}`), 1);
        expected.push(`/${folder}: ${contents[at]}`);
      }
      await uploadBrowserFiles(
        client,
        `/data/user/${folder}`,
        names.map((name, at) => new File([contents[at]!], name)),
      );
      // What never began isn't sent again, and hasn't taken anybody's name.
      if (went !== "none" && isFirst) await client.uploadFile("/data/rest", new File(["."], ".")).catch(() => {});
      return expected;
    },
    relocate: async (before: Held) => {
      const all = await list();
      if (all.length === 0) return before;
      const chosen = [...new Set([pick(all), pick(all)])];
      const [mode, target] = [pick(["copy", "move"] as const), pick(["A", "B", "C"])];
      const isNoop = mode === "move" && chosen.every(({ folder }) => folder === `/${target}`);
      const went = isNoop ? "none" : trouble("POST /api/v1/file/tasks");
      const expected = [...before];
      if (!isNoop && went !== "reset")
        for (const { path, folder } of chosen) {
          const content = await contentOf(path);
          if (mode === "move") expected.splice(expected.indexOf(`${folder}: ${content}`), 1);
          expected.push(`/${target}: ${content}`);
        }
      useFileClipboardStore.getState().setClipboard({ mode, items: chosen.map(({ path }) => entryOf(path)) });
      await pasteClipboardInto(client, `/data/user/${target}`);
      return expected;
    },
    rename: async (before: Held) => {
      const all = await list();
      if (all.length === 0) return before;
      trouble("PUT /api/v1/file/rename");
      const name = `${pick(["x", "y", "named"])}.txt`;
      const { path } = pick(all);
      const isFree = !all.some((one) => one.path === posix.join(posix.dirname(path), name));
      await renameEntry(client, path, name).catch(() => {});
      // A name that is taken is refused before anything is sent.
      if (!isFree) await client.renameFile("/data/none", "none").catch(() => {});
      return before;
    },
    remove: async (before: Held) => {
      const all = await list();
      if (all.length === 0) return before;
      const { path, folder } = pick(all);
      const went = trouble("DELETE /api/v1/file/delete");
      const content = await contentOf(path);
      await runStreamDelete(client, [path]);
      return moved(before, went, `${folder}: ${content}`, `bin: ${content}`);
    },
    restore: async (before: Held) => {
      const { items } = await client.listRecycle();
      const item = items[random(items.length)];
      if (!item) return before;
      const went = trouble("POST /api/v1/file/recycle/restore");
      const content = await readFile(join(files, ".recycle", String(item.id), "item"), "utf8");
      await client.restoreRecycle([item.id]).catch(() => {});
      const folder = posix.dirname(item.original_path).slice("/data/user".length);
      return moved(before, went, `bin: ${content}`, `${folder}: ${content}`);
    },
    make: async (before: Held) => {
      const went = trouble("POST /api/v1/file/folder");
      const made = await createDefaultFolder(client, "/data/user/A");
      expect(made === null).toBe(went === "reset");
      // It is a new one: nothing lies in it.
      if (made) await expect(readdir(join(files, made))).resolves.toEqual([]);
      if (made) await writeFile(join(files, made, "in it.txt"), "x");
      return made ? [...before, `${made.slice("/data/user".length)}: x`].toSorted() : before;
    },
  };

  const names = ["upload", "upload", "relocate", "relocate", "rename", "remove", "restore", "make"] as const;
  const done: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const name = pick(names);
    done.push(name);
    const expected = await steps[name](await held());
    expect(await held(), `after ${done.join(", ")}`).toEqual(expected.toSorted());
  }
});
