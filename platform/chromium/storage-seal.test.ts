import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sealStorage, setDamagedStorageAside } from "./storage-seal.ts";

test("storage that a crash left is copied before the browser sees it, and deleted storage is no damage", () => {
  const profile = mkdtempSync(join(tmpdir(), "seal-"));
  onTestFinished(() => rmSync(profile, { recursive: true, force: true }));
  const storage = join(profile, "Default/Local Storage/leveldb");
  const logged: string[] = [];
  const begin = () => setDamagedStorageAside(profile, (level, message) => logged.push(`${level} ${message}`));

  begin();
  mkdirSync(storage, { recursive: true });
  writeFileSync(join(storage, "000003.log"), "first");
  begin();
  writeFileSync(join(storage, "000003.log"), "second");
  begin();
  expect(readdirSync(profile).sort()).toEqual(["Default", "storage after a crash"]);
  expect(readFileSync(join(profile, "storage after a crash/000003.log"), "utf8")).toBe("second");

  sealStorage(profile);
  rmSync(join(profile, "Default"), { recursive: true });
  begin();
  expect(logged).toEqual([expect.stringMatching(/^info .*broken off/), expect.stringMatching(/^info /)]);
});
