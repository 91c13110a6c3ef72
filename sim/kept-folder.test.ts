import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openKeptFolder } from "./kept-folder.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("a second home beside the first has the files of its conversations, and leaves none behind", async () => {
  const folder = temporaryFolder();
  const [kept, seeds] = [join(folder, "home"), join(folder, "seeds")];
  await mkdir(seeds);
  await writeFile(join(seeds, "list.md"), "boots");
  const first = await openKeptFolder(kept);
  const second = await openKeptFolder(kept);
  try {
    const own = await first.files!("MVT1", seeds);
    const passing = await second.files!("MVT1", seeds);
    await rm(join(own, "list.md"));
    expect(await readFile(join(passing, "list.md"), "utf8")).toBe("boots");
    await second.release();
    await expect(readdir(passing)).rejects.toThrow("ENOENT");
  } finally {
    await first.release();
  }
});
