import { execFileSync } from "node:child_process";
import { createRequire } from "node:module";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "rolldown";
import { root } from "#tools/build.ts";
import type { Row } from "../row.ts";

/** How long a fresh process takes to load a module, in milliseconds. */
function loading(address: string): number {
  const script = `const begun = performance.now(); await import(${JSON.stringify(address)}); console.log(performance.now() - begun);`;
  return Number(execFileSync(process.execPath, ["--input-type=module", "--eval", script], { encoding: "utf8" }));
}

export default {
  name: "What reports failures of the host, loaded",
  unit: "ms",
  goal: { ratio: 1 / 3 },
  rounds: 5,
  reference: "the library that is usually taken for that",
  async prepare(scope) {
    const folder = mkdtempSync(join(tmpdir(), "reporting-"));
    scope.add(() => rmSync(folder, { recursive: true, force: true }));
    // Built as the host is, but by itself.
    await build({
      cwd: root,
      input: "main/diagnostics/feature.ts",
      platform: "node",
      external: /^[^.#/]/,
      output: { file: join(folder, "reporting.mjs") },
    });
    const references = createRequire(new URL("../references/package.json", import.meta.url));
    const usual = pathToFileURL(references.resolve("@sentry/node")).href;
    return {
      ours: () => loading(pathToFileURL(join(folder, "reporting.mjs")).href),
      reference: () => loading(usual),
    };
  },
} satisfies Row;
