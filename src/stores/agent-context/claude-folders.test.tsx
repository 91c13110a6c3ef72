import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { claudeFoldersOf } from "./claude-folders.ts";

test("the sessions of a project are found below every way to write its folder, and no others", async () => {
  const { client, files } = await clientForTest();
  const held = {
    "C--Work-Shop": "C:\\Work\\Shop",
    "c--Work-Shop-web": "c:\\Work\\Shop\\web",
    "c--Work-Shop-old": "c:\\Work\\Shop-old",
    "C--Work-Garden": "C:\\Work\\Garden",
  };
  for (const [name, cwd] of Object.entries(held)) {
    await mkdir(join(files, "mine/projects", name), { recursive: true });
    await writeFile(join(files, "mine/projects", name, "1.jsonl"), `${JSON.stringify({ type: "user", cwd })}\n`);
  }
  const found = await claudeFoldersOf(client, "/mine", ["C:\\Work\\Shop"]);
  expect(found.toSorted()).toEqual(["/mine/projects/C--Work-Shop", "/mine/projects/c--Work-Shop-web"]);
});
