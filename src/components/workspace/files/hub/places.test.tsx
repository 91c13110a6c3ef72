import { mkdir, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { type HubPlace, sourceOf } from "./places.ts";

test("after a backup of many sessions the newest files are still the user's", async () => {
  const { client, files } = await clientForTest();
  const write = async (path: string, hour: number) => {
    await mkdir(dirname(join(files, path)), { recursive: true });
    await writeFile(join(files, path), "x");
    await utimes(join(files, path), hour * 3600, hour * 3600);
  };
  const roots = { userRoot: "/data/user", agentRoot: "/data/agents" };
  for (const [at, path] of ["user/old.txt", "agents/main/plan.txt", "user/new.txt"].entries())
    await write(`data/${path}`, 400_000 + at);
  for (let at = 0; at < 60; at++) await write(`data/context/Laptop/codex/${at}.jsonl`, 410_000 + at);
  const place = { view: "recent" as const };
  const closedDisks: string[] = [];
  const rest = {
    folder: undefined,
    isOfAgents: false,
    closedDisks,
    sort: { mode: "time", direction: "desc" } as const,
  };
  const { items, total } = await sourceOf({ client, place, ...roots, ...rest })!.load(1, 50);
  expect([items.map(({ filename }) => filename), total]).toEqual([["new.txt", "plan.txt", "old.txt"], 3]);
});

test("a tag and the newest files name nothing from a disk that isn't open", async () => {
  const { client, files } = await clientForTest();
  const names = Array.from({ length: 5 }, (_, at) => `${at}.txt`);
  for (const [at, name] of names.entries()) {
    const folder = join(files, at % 2 ? "data/user" : "mnt/stick");
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, name), "x");
  }
  const tag = await client.createFileTag({ name: "Red", color: "red" });
  for (const [at, name] of names.entries())
    await client.addFileTag(`${at % 2 ? "/data/user" : "/mnt/stick"}/${name}`, tag.id);
  const listed = async (place: HubPlace, closedDisks: string[] | undefined, size = 50) => {
    const sort = { mode: "time", direction: "desc" } as const;
    const roots = { folder: undefined, userRoot: "/data/user", agentRoot: "/data/agents" };
    const source = sourceOf({ client, place, ...roots, closedDisks, isOfAgents: false, sort });
    const page = await source?.load(1, size);
    return page && [page.total, ...page.items.map(({ filename }) => filename).toSorted()];
  };
  const ofTag = { tag: String(tag.id) };
  expect(await listed(ofTag, ["/mnt/stick"], 1)).toEqual([2, "1.txt"]);
  expect(await listed(ofTag, ["/mnt/stick"])).toEqual([2, "1.txt", "3.txt"]);
  expect(await listed(ofTag, [])).toEqual([5, ...names]);
  expect(await listed({ view: "recent" }, ["/mnt/stick"])).toEqual([2, "1.txt", "3.txt"]);
  // Nobody knows yet which folders are disks.
  expect(await listed(ofTag, undefined)).toBeUndefined();
});
