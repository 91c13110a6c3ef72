import { existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { build, isPackage, root } from "./build.ts";

test("only packages stay out of the host, on Windows as well", () => {
  const packages = ["ws", "@napi-rs/keyring", "c-tool", "node:fs"];
  const ours = [
    "./a.ts",
    "#shared/a.ts",
    "/home/me/a.ts",
    String.raw`C:\me\a.ts`,
    "d:/me/a.ts",
    String.raw`\\nas\me\a.ts`,
  ];
  expect([...packages, ...ours].filter(isPackage)).toEqual(packages);
});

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

test("the last build's files go a day later, and never those of this one in a folder of before", async () => {
  const name = `old-part-of-test-${process.pid}`;
  const folder = join(root, "out", name);
  onTestFinished(() => {
    for (const made of [folder, `${folder}.built`]) rmSync(made, { recursive: true, force: true });
  });
  const page = join(folder, "page.ts");
  mkdirSync(page, { recursive: true });
  const make = () => {
    const longAgo = new Date(Date.now() - 3 * 86_400_000);
    for (const file of ["before.js", "now.js"]) writeFileSync(join(page, file), "start()");
    for (const old of [join(page, "before.js"), page]) utimesSync(old, longAgo, longAgo);
    return Promise.resolve();
  };
  await build([{ name, from: ["bridge"], build: make }]);
  expect(["before.js", "now.js"].map((file) => existsSync(join(page, file)))).toEqual([false, true]);
});
