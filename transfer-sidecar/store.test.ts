import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { openStore } from "./store.ts";

const damages: [string, (whole: Buffer) => Buffer][] = [
  ["isn't a database any more", (whole) => whole.fill(7)],
  ["has lost the page of its tasks", (whole) => whole.fill(7, 4096, 8192)],
  ["has lost its last page", (whole) => whole.fill(7, whole.length - 4096)],
  ["has lost its end", (whole) => whole.subarray(0, 4096)],
];

test.each(damages)("a store that %s is set aside, and a new one begins", (_, damaged) => {
  const folder = temporaryFolder();
  const [path, aside] = ["tasks.db", "tasks.db.damaged"].map((name) => join(folder, name)) as [string, string];
  const open = () => openStore(folder, () => {});
  open().close();
  const content = damaged(readFileSync(path));
  writeFileSync(path, content);
  const store = open();
  onTestFinished(() => store.close());
  expect(store.tasks()).toEqual([]);
  expect(readFileSync(aside).equals(content)).toBe(true);
});

test("a store that another process has is left to it", () => {
  const folder = temporaryFolder();
  const store = openStore(folder, () => {});
  onTestFinished(() => store.close());
  expect(() => openStore(folder, () => {})).toThrow("locked");
  expect(existsSync(join(folder, "tasks.db.damaged"))).toBe(false);
});
