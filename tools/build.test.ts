import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { build, root } from "./build.ts";

test("a part is built when it isn't there whole, and otherwise only after a change", async () => {
  const name = `part-of-test-${process.pid}`;
  const folder = join(root, "out", name);
  onTestFinished(() => {
    for (const made of [folder, `${folder}.built`]) rmSync(made, { recursive: true, force: true });
  });
  const file = join(folder, "main.js");
  let times = 0;
  const timesBuilt = async () => {
    const make = async () => {
      times++;
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, "start()");
    };
    await build([{ name, from: ["bridge"], build: make }]);
    return times;
  };
  expect([await timesBuilt(), await timesBuilt()]).toEqual([1, 1]);
  writeFileSync(file, "");
  expect([await timesBuilt(), await timesBuilt()]).toEqual([2, 2]);
  rmSync(file);
  expect(await timesBuilt()).toBe(3);
});
