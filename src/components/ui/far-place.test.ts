import { expect, test } from "vitest";
import { farPlace } from "./far-place.ts";

const grid = { count: 103, columns: 10, rows: 4.6 };

test.each([
  ["Home", 42, 0],
  ["End", 42, 102],
  ["PageDown", 42, 72],
  ["PageDown", 95, 102],
  ["PageUp", 42, 12],
  ["PageUp", 5, 0],
  ["ArrowDown", 42, undefined],
])("%s from %i leads to %s", (key, from, to) => {
  expect(farPlace(key, from, grid)).toBe(to);
});

test("a page is never less than a row, however low the window is", () => {
  expect(farPlace("PageDown", 3, { count: 9, rows: 0 })).toBe(4);
});
