import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { copyWhole, openSharedMemory } from "./shared-memory.ts";

test("what work trees share is there for a month after its last use, and only whole", () => {
  const folder = join(temporaryFolder(), "shared");
  const tree = temporaryFolder();
  openSharedMemory(folder);
  const [used, unused] = [join(folder, "used"), join(folder, "unused")];
  const longAgo = new Date(Date.now() - 40 * 86_400_000);
  for (const file of [used, unused]) {
    writeFileSync(file, "a chair");
    utimesSync(file, longAgo, longAgo);
  }
  const own = join(tree, "models/chair");
  expect(copyWhole(used, own)).toBe(true);
  expect(readFileSync(own, "utf8")).toBe("a chair");
  openSharedMemory(folder);
  expect([existsSync(used), existsSync(unused)]).toEqual([true, false]);
  expect(copyWhole(unused, own)).toBe(false);
  expect(readdirSync(join(tree, "models"))).toEqual(["chair"]);
});
