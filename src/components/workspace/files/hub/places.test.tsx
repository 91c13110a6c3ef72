import { mkdir, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { sourceOf } from "./places.ts";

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
  const rest = { folder: undefined, isOfAgents: false, sort: { mode: "time", direction: "desc" } as const };
  const { items, total } = await sourceOf({ client, place, ...roots, ...rest })!.load(1, 50);
  expect([items.map(({ filename }) => filename), total]).toEqual([["new.txt", "plan.txt", "old.txt"], 3]);
});
