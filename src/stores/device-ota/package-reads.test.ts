import { expect, test } from "vitest";
import type { ReadMode } from "#src/services/device-ota/packages.ts";
import { PackageReads } from "./package-reads.ts";

test("several who look at once cause one request, and a poll never takes the place of a fresh look", async () => {
  const reads = new PackageReads<string>();
  const asked: { mode: ReadMode; answer: (text: string) => void }[] = [];
  const look = (mode: ReadMode) => new Promise<string>((answer) => void asked.push({ mode, answer }));
  const poll = reads.read("cached", look);
  const checks = [reads.read("auto", look), reads.read("auto", look)];
  const other = reads.read("cached", look);
  expect(asked.map(({ mode }) => mode)).toEqual(["cached"]);
  asked[0]!.answer("old");
  expect(await Promise.all([poll, other])).toEqual(["old", "old"]);
  await Promise.resolve();
  const late = reads.read("cached", look);
  asked[1]!.answer("new");
  expect([await Promise.all([...checks, late]), asked.length]).toEqual([["new", "new", "new"], 2]);
});
