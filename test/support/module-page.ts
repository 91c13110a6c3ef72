import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { rolldown } from "rolldown";
import { onTestFinished } from "vitest";
import { root } from "#tools/build.ts";

/** A folder with a page that runs one module of the repository, for tests of code that has no screen of its own. */
export async function modulePage(module: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "page-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const bundle = await rolldown({ cwd: root, input: module, platform: "browser" });
  await bundle.write({ dir: folder, entryFileNames: "page.js" });
  await writeFile(
    join(folder, "index.html"),
    '<!doctype html><title>Test</title><script type=module src="page.js"></script>',
  );
  return folder;
}
