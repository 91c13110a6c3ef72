import { expect, test } from "vitest";
import { getNextEnabledIndex } from "./next-enabled-index.ts";

const middleOff = [false, true, false];

test.each<[string, number, boolean[], "horizontal" | "vertical", number | null]>([
  ["ArrowRight", 0, middleOff, "horizontal", 2],
  ["ArrowRight", 2, middleOff, "horizontal", 0],
  ["ArrowLeft", 0, middleOff, "horizontal", 2],
  ["ArrowLeft", 1, middleOff, "horizontal", 2],
  ["ArrowRight", -1, middleOff, "horizontal", 0],
  ["End", 0, middleOff, "horizontal", 2],
  ["Home", 2, [true, false, false], "horizontal", 1],
  ["ArrowDown", 0, middleOff, "vertical", 2],
  ["ArrowRight", 0, middleOff, "vertical", null],
  ["Enter", 0, middleOff, "horizontal", null],
  ["ArrowRight", 0, [true, true], "horizontal", null],
])("%s from %i of %j, %s", (key, from, disabled, orientation, next) => {
  expect(getNextEnabledIndex(key, from, disabled, orientation)).toBe(next);
});
