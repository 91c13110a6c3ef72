import { readFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { composerOf } from "#test/support/sign-in.ts";
import { root } from "#tools/build.ts";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

export default {
  name: "Script that is loaded until the workspace can be used",
  unit: "KB",
  goal: { value: 326 },
  rounds: 1,
  isWarm: true,
  async prepare(scope) {
    const page = await openWorkspace(scope);
    return {
      async ours() {
        await page.reload();
        await composerOf(page).waitFor();
        const loaded = await page.evaluate(() =>
          performance.getEntriesByType("resource").map(({ name }) => new URL(name).pathname),
        );
        const scripts = new Set(loaded.filter((path) => path.endsWith(".js")));
        const sizes = [...scripts].map((path) => gzipSync(readFileSync(join(root, "out/pages", path))).length);
        return sizes.reduce((sum, size) => sum + size, 0) / 1000;
      },
    };
  },
} satisfies Row;
