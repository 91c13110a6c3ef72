import { expect, test } from "vitest";
import { cssTime } from "./css-time.ts";

test.each([
  ["200ms", 200],
  [" .2s", 200],
  ["0ms", 0],
  ["0s", 0],
])("%j takes %i ms", (value, time) => {
  expect(cssTime(value)).toBe(time);
});
