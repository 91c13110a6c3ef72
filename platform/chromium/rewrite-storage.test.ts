import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { ClassicLevel } from "classic-level";
import { expect, onTestFinished, test } from "vitest";
import { randomFrom } from "#test/support/random.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { rewriteStorage } from "./rewrite-storage.ts";

const open = async (folder: string) => {
  // Small buffers, so that there are tables on several levels.
  const database = new ClassicLevel(folder, { writeBufferSize: 64 * 1024, maxFileSize: 128 * 1024 });
  await database.open();
  return database;
};
const contentsOf = (folder: string) =>
  readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "latin1")]);

test("what stands in a database stays through any changes, and what was deleted is in none of its files", async () => {
  for (const seed of [1, 2]) {
    const next = randomFrom(seed);
    const folder = temporaryFolder();
    const known = new Map<string, string>();
    const gone = new Set<string>();
    for (let round = 0; round < 3; round++) {
      const database = await open(folder);
      let together = database.batch();
      for (let change = 0; change < 300; change++) {
        const key = `key ${next(200)}`;
        const before = known.get(key);
        if (before !== undefined) gone.add(before.slice(0, 24));
        if (next(10) < 3) {
          known.delete(key);
          together.del(key);
        } else {
          const value = `${seed}.${round}.${change} said by somebody `.repeat(1 + (next(1000) / 1000) ** 6 * 1000);
          known.set(key, value);
          together.put(key, value);
        }
        if (next(20)) continue;
        await together.write();
        together = database.batch();
      }
      await together.write();
      await database.close();
      rewriteStorage(folder);
    }
    const left = readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
    expect([...gone].filter((word) => left.some((file) => file.includes(word)))).toEqual([]);
    const database = await open(folder);
    expect(new Map(await database.iterator().all())).toEqual(new Map([...known].sort(([a], [b]) => (a < b ? -1 : 1))));
    await database.close();
  }
});

test("a database that can't be read stays as it is", async () => {
  const folder = temporaryFolder();
  const database = await open(folder);
  const all = Array.from({ length: 2000 }, (_, at) => ({ key: `key ${at}`, value: `value ${at}`.repeat(20) }));
  for (let at = 0; at < all.length; at += 100)
    await database.batch(all.slice(at, at + 100).map((one) => ({ type: "put", ...one })));
  await database.close();
  const table = join(
    folder,
    readdirSync(folder).find((name) => name.endsWith(".ldb"))!,
  );
  const bytes = readFileSync(table);
  bytes[100]! ^= 1;
  writeFileSync(table, bytes);
  const before = contentsOf(folder);
  expect(() => rewriteStorage(folder)).toThrow("damaged");
  expect(contentsOf(folder)).toEqual(before);
});

test("a database that another program has open stays as it is until that one has ended", async () => {
  const folder = temporaryFolder();
  const level = createRequire(import.meta.url).resolve("classic-level");
  const script = `const { ClassicLevel } = require(${JSON.stringify(level)});
new ClassicLevel(${JSON.stringify(folder)}).put("key", "value").then(() => console.log("open"));
setInterval(() => {}, 1e6);`;
  const other = spawn(process.execPath, ["-e", script], { stdio: ["ignore", "pipe", "inherit"] });
  onTestFinished(() => void other.kill("SIGKILL"));
  await once(other.stdout, "data");
  const before = contentsOf(folder);
  expect(() => rewriteStorage(folder, 0)).toThrow("locked");
  expect(contentsOf(folder)).toEqual(before);
  other.kill("SIGKILL");
  rewriteStorage(folder);
  const database = await open(folder);
  expect(await database.iterator().all()).toEqual([["key", "value"]]);
  await database.close();
});

test.skipIf(process.platform === "win32")(
  "a full disk leaves no half log, behind which a browser would write",
  async () => {
    const folder = temporaryFolder();
    const database = await open(folder);
    for (let at = 0; at < 50; at++) await database.put(`key ${at}`, "value".repeat(200));
    await database.close();
    const logs = () => readdirSync(folder).filter((name) => name.endsWith(".log"));
    const before = logs();
    const script = `import { rewriteStorage } from ${JSON.stringify(join(import.meta.dirname, "rewrite-storage.ts"))};
rewriteStorage(${JSON.stringify(folder)});`;
    // No file gets longer than 20 KB.
    const limited = 'ulimit -f 40; exec "$0" --input-type=module -e "$1"';
    const { stderr } = spawnSync("sh", ["-c", limited, process.execPath, script], { encoding: "utf8" });
    expect(stderr).toContain("EFBIG");
    expect(logs()).toEqual(before);
  },
);
