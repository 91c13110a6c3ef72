import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "vite";
import { expect, test } from "vitest";
import { firstLoad } from "./first-load.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const lazily = (file: string) => `import("${file}").then((module) => console.log(module));`;
const files = {
  "index.html": `<script type="module" src="./main.js"></script>`,
  "node_modules/engine/index.js": `export const engine = "${"heavy ".repeat(20)}";`,
  "node_modules/engine/package.json": `{ "name": "engine", "type": "module", "main": "index.js" }`,
  "later.js": `import { engine } from "engine"; console.log(engine);`,
  "screen.js": `export const screen = "${Array.from({ length: 400 }, (_, at) => at * 7919).join()}";`,
  "plain.js": `console.log("plain");`,
};

test.each<[string, string, number, string | undefined]>([
  ["a heavy package that is loaded later is fine", lazily("./later.js"), 1500, undefined],
  ["a heavy package in the first chunk is named", `import "./later.js";`, 9999, "later.js\n"],
  ["the first screen counts even when it is loaded on demand", lazily("./screen.js"), 1500, "at most 1500"],
])("%s", async (_name, main, most, complaint) => {
  const folder = temporaryFolder();
  for (const [file, text] of Object.entries({ ...files, "main.js": main })) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), text);
  }
  const plugin = firstLoad({ most, screens: /screen\.js/, never: [/node_modules\/engine/] });
  const built = build({ root: folder, configFile: false, logLevel: "silent", plugins: [plugin] });
  if (complaint) await expect(built).rejects.toThrow(complaint);
  else await built;
});
