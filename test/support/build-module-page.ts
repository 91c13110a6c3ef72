import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { rolldown } from "rolldown";
import { root } from "#tools/build.ts";

/** Puts a page into the folder that runs one module of the repository. */
export async function buildModulePage(module: string, folder: string): Promise<void> {
  const bundle = await rolldown({
    cwd: root,
    input: module,
    platform: "browser",
    transform: { define: { "import.meta.env": "{}" } },
  });
  await mkdir(folder, { recursive: true });
  await bundle.write({ dir: folder, entryFileNames: "page.js" });
  await writeFile(
    join(folder, "index.html"),
    '<!doctype html><head><title>Test</title></head><script type=module src="page.js"></script>',
  );
}
