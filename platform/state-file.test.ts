import { mkdirSync, readdirSync, readFileSync, rmdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { count, readJson, record } from "#shared/readers.ts";
import { OWNERS_ONLY } from "#test/support/owners-only.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { jsonFileKeptTwice, stateFile } from "./state-file.ts";

const size = record({ size: count });

function stored(put: (path: string) => void = () => {}) {
  const folder = temporaryFolder();
  const path = join(folder, "state.json");
  put(path);
  const logged: string[] = [];
  const state = stateFile(
    path,
    (json) => readJson(json, size),
    (_, message) => logged.push(message),
  );
  return { folder, path, state, logged };
}

test("state is kept whole and for the owner alone", () => {
  const { folder, path, state, logged } = stored();
  expect(state.read()).toBeUndefined();
  state.write('{"size":3}');
  state.write('{"size":4}');
  expect(state.read()).toEqual({ size: 4 });
  expect(statSync(path).mode & 0o777).toBe(OWNERS_ONLY);
  expect([readdirSync(folder), logged]).toEqual([["state.json"], []]);
});

test.each<[string, (path: string) => void, (aside: string) => unknown]>([
  ["half a file", (path) => writeFileSync(path, '{"size": 3'), (aside) => readFileSync(aside, "utf8") === '{"size": 3'],
  ["a folder", (path) => mkdirSync(join(path, "inside"), { recursive: true }), (aside) => readdirSync(aside)[0]],
  // Root may read everything, so a link in a circle stands for what this user may not.
  ["what can't be opened", (path) => symlinkSync(path, path), () => true],
])("%s in the place of the state is set aside and named, not overwritten", (_, put, isKept) => {
  const { folder, state, logged } = stored(put);
  expect(state.read()).toBeUndefined();
  state.write('{"size":4}');
  expect(state.read()).toEqual({ size: 4 });
  const [aside = "", ...others] = readdirSync(folder).filter((name) => name !== "state.json");
  expect(others).toEqual([]);
  expect(isKept(join(folder, aside))).toBeTruthy();
  expect(logged.join()).toContain(aside);
});

test("a file that can't be read for a while stays in its place, and whoever took it for nothing doesn't replace it", () => {
  const { folder, path, state } = stored((path) => mkdirSync(path));
  expect(state.read()).toBeUndefined();
  rmdirSync(path);
  writeFileSync(path, '{"size":3}');
  state.write('{"size":4}');
  const others = () => readdirSync(folder).filter((name) => name !== "state.json");
  expect(others().map((name) => readFileSync(join(folder, name), "utf8"))).toEqual(['{"size":3}']);
  expect(state.read()).toEqual({ size: 4 });
  state.write('{"size":5}');
  expect(others()).toHaveLength(1);
});

const at = (revision: number, size: number) => JSON.stringify({ revision, value: { size } });
const whole = { size: 7 };
test.each<[string, string | undefined, string | undefined, object | undefined]>([
  ["only the copy was written yet", at(1, 6), at(2, 7), whole],
  ["both were", at(2, 7), at(2, 7), whole],
  ["the copy couldn't be", at(2, 7), at(1, 6), whole],
  ["the file is cut", at(2, 7).slice(0, 9), at(2, 7), whole],
  ["the file is empty after a power cut", "", at(2, 7), whole],
  ["the copy is damaged", at(2, 7), "\0\0", whole],
  ["the file is gone", undefined, at(2, 7), whole],
  ["it is of a time without copies", '{"size":7}', undefined, whole],
  ["both are damaged", "{", "[]", undefined],
  ["there are none", undefined, undefined, undefined],
])("of two files the last whole state is known: %s", (_, file, copy, state) => {
  const path = join(temporaryFolder(), "state.json");
  if (file !== undefined) writeFileSync(path, file);
  if (copy !== undefined) writeFileSync(`${path}.bak`, copy);
  const open = () => jsonFileKeptTwice(path, size, () => {});
  expect(open().read()).toEqual(state);
  const next = open();
  next.write({ size: 8 });
  next.write({ size: 9 });
  expect(open().read()).toEqual({ size: 9 });
});
