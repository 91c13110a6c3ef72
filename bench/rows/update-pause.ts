import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { randomBytes } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { landBundle } from "#main/page-bundle/land-bundle.ts";
import { zipOf } from "#sim/zip.ts";
import type { Row } from "../row.ts";

const MB = 1024 * 1024;

export default {
  name: "Longest pause of the host while it unpacks new pages of 200 MB",
  unit: "ms",
  goal: { value: 50 },
  rounds: 3,
  prepare(scope) {
    const folder = mkdtempSync(join(tmpdir(), "update-"));
    scope.add(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    // Half of it can be made smaller, as in real pages.
    const content = Buffer.concat([randomBytes(MB / 2), Buffer.alloc(MB / 2, "function ")]);
    const files = Array.from({ length: 199 }, (_, at) => ({ name: `assets/${at}.js`, content }));
    const zip = join(folder, "pages.zip");
    writeFileSync(zip, zipOf([{ name: "index.html", content }, ...files]));
    let version = 0;
    return {
      async ours() {
        const pauses = monitorEventLoopDelay({ resolution: 1 });
        pauses.enable();
        await landBundle(folder, `1.0.${version++}`, zip);
        pauses.disable();
        return pauses.max / 1e6;
      },
    };
  },
} satisfies Row;
