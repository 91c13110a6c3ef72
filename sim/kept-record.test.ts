import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { count, record } from "#shared/readers.ts";
import { keptRecord } from "./kept-record.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("the newest value is written; a damaged file is set aside", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "visits.json");
  const visits = record({ visits: count });
  await writeFile(file, '{"visits": ');

  const kept = await keptRecord(file, visits);
  expect(kept.value).toBeUndefined();
  const now = { visits: 1 };
  kept.save(() => now);
  kept.save(() => now);
  now.visits = 2;
  await kept.saved();

  expect((await keptRecord(file, visits)).value).toEqual({ visits: 2 });
  const aside = (await readdir(folder)).find((name) => name !== "visits.json") ?? "";
  expect(await readFile(join(folder, aside), "utf8")).toBe('{"visits": ');
});
