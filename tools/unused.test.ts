import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { checkUse } from "./unused.ts";

const files = {
  "src/index.html": `<script type="module" src="./main.tsx"></script>`,
  "src/main.tsx": `import { shown } from "./door.ts"; import "./started.ts"; import("./later.ts"); shown();`,
  "src/door.ts": `export * from "./screen.ts"; export { hidden as other } from "./screen.ts";`,
  "src/screen.ts": `
    const { words } = { words: ["a"] };
    export const shown = () => words;
    const helper = () => 1;
    export const hidden = () => helper();
    export type Size = number;`,
  "src/started.ts": `import * as all from "./all.ts"; addEventListener("load", () => all);`,
  "src/all.ts": `export const one = 1;`,
  "src/later.ts": `export const later = 1;`,
  "src/screen.test.ts": `import { hidden } from "./screen.ts"; hidden();`,
  "src/sent.ts": `export const sent = "to the device";`,
  "sim/device.ts": `import { sent } from "#src/sent.ts"; console.log(sent);`,
};

test("what only tests use is found with all that it needs, and what the product reaches in any way isn't", () => {
  const root = temporaryFolder();
  for (const [file, code] of Object.entries(files)) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), code);
  }
  const names = (kept: { file: string; name: string }[]) => {
    const { fresh, stale } = checkUse(root, kept);
    return [fresh.map(({ name }) => name), stale.map(({ name }) => name)];
  };
  expect(names([])).toEqual([["helper", "hidden"], []]);
  const file = "src/screen.ts";
  expect(names([{ file, name: "hidden" }])).toEqual([[], []]);
  expect(
    names([
      { file, name: "hidden" },
      { file, name: "shown" },
    ]),
  ).toEqual([[], ["shown"]]);
});
