import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { beforeEach, expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const house = {
  "package-lock.json": JSON.stringify({
    packages: {
      "node_modules/pictures": { version: "1.0.0", dependencies: { colours: "*" } },
      "node_modules/colours": { version: "1.0.0" },
      "node_modules/other": { version: "1.0.0" },
    },
  }),
  "vitest.config.ts": "",
  "shared/a.ts": `export * from "./b.ts";\nimport type { T } from "./types.ts";`,
  "shared/b.ts": `export const b = 1;`,
  "shared/types.ts": `export type T = 1;`,
  "shared/near.test.ts": `import { b } from "#shared/a.ts";`,
  "sim/home.ts": `import { picture } from "pictures/draw";\nreadFileSync(join(import.meta.dirname, \`seeds/\${name}.txt\`));`,
  "sim/seeds/first.txt": "first",
  "sim/home.test.ts": `const home = await import("./home.ts");`,
  "src/page.ts": `import "./page.css";`,
  "src/page.css": "",
  "main/main.ts": "",
  "test/page.ts": "",
  "test/component.test.ts": `await page.goto(\`\${componentPage("test/page.ts")}#1\`);`,
  "test/application.test.ts": `await page.goto("/#/workspace");`,
  "test/host.test.ts": `spawn(process.execPath, ["out/host/main.js"]);`,
};
const files = Object.keys(house).filter((name) => name.includes(".test."));

let folder: string;
const put = (file: string, content: string) => {
  mkdirSync(dirname(join(folder, file)), { recursive: true });
  writeFileSync(join(folder, file), content);
};
function statesNow(): string[] {
  const script = `import { statesOfWhatIsRead } from ${JSON.stringify(pathToFileURL(join(folder, "tools/reads.ts")))};
console.log(JSON.stringify(statesOfWhatIsRead(${JSON.stringify(files)}, ["vitest.config.ts"], ["other"], "")));`;
  const said = execFileSync(process.execPath, ["--input-type=module", "-e", script], { encoding: "utf8" });
  return JSON.parse(said) as string[];
}

beforeEach(() => {
  folder = temporaryFolder();
  cpSync(import.meta.dirname, join(folder, "tools"), { recursive: true });
  for (const [file, content] of Object.entries(house)) put(file, content);
});

test.each<[string, string, string[]]>([
  ["an import of an import", "shared/b.ts", ["shared/near.test.ts", "test/application.test.ts", "test/host.test.ts"]],
  ["what comes for its types", "shared/types.ts", ["test/application.test.ts", "test/host.test.ts"]],
  ["a file whose name is put together", "sim/seeds/first.txt", ["sim/home.test.ts"]],
  ["the page of one component", "test/page.ts", ["test/component.test.ts"]],
  ["the built application", "src/page.css", ["test/application.test.ts", "test/host.test.ts"]],
  ["the settings of all tests", "vitest.config.ts", files],
  ["what a package needs", "node_modules/colours", ["sim/home.test.ts"]],
  ["what runs the tests", "node_modules/other", files],
  ["nothing that a test reads", "README.md", []],
])("a change of %s concerns those that read it", (_, changed, concerned) => {
  const before = statesNow();
  if (changed.startsWith("node_modules/")) {
    const lock = JSON.parse(house["package-lock.json"]) as { packages: Record<string, object> };
    lock.packages[changed] = { ...lock.packages[changed], version: "2.0.0" };
    put("package-lock.json", JSON.stringify(lock));
  } else put(changed, "// changed");
  const after = statesNow();
  expect(files.filter((_, at) => before[at] !== after[at])).toEqual(concerned);
});
