import { build } from "#tools/build.ts";
import { openBrowser, serveFolder, timeToShow } from "../browser.ts";
import type { Row } from "../row.ts";

export default {
  name: "From navigation to a useful page",
  unit: "ms",
  reference: "vscode-web",
  goal: { ratio: 1 / 3 },
  rounds: 4,
  async prepare(scope) {
    await build();
    const browser = await openBrowser(scope);
    const pages = await serveFolder(scope, "out/pages");
    const references = await serveFolder(scope, "bench/references");
    return {
      ours: () => timeToShow(browser, `${pages}/`, "#root main *"),
      reference: () =>
        timeToShow(browser, `${references}/editor/index.html`, ".monaco-workbench .part.editor .content"),
    };
  },
} satisfies Row;
