import { mkdirSync, readdirSync, readFileSync, rmdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { count, readJson, record } from "#shared/readers.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { stateFile } from "./state-file.ts";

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
  expect(statSync(path).mode & 0o777).toBe(0o600);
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

test("a file that can't be read for a while stays in its place", () => {
  const { path, state } = stored((path) => mkdirSync(path));
  expect(state.read()).toBeUndefined();
  rmdirSync(path);
  writeFileSync(path, '{"size":3}');
  expect(state.read()).toEqual({ size: 3 });
});
