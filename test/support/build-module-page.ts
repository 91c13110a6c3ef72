import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { rolldown } from "rolldown";
import { root } from "#tools/build.ts";

/** A new folder with a page that runs one module of the repository. */
export async function buildModulePage(module: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "page-"));
  const bundle = await rolldown({ cwd: root, input: module, platform: "browser" });
  await bundle.write({ dir: folder, entryFileNames: "page.js" });
  await writeFile(
    join(folder, "index.html"),
    '<!doctype html><title>Test</title><script type=module src="page.js"></script>',
  );
  return folder;
}
