import { expect, test } from "vitest";
import { cut, endOf } from "./cut.ts";

test.each([
  [3, "ab", "cd"],
  [4, "ab🦊", "🦊cd"],
  [6, "ab🦊cd", "ab🦊cd"],
  [0, "", ""],
])("of %i units no character is half", (most, beginning, end) => {
  expect([cut("ab🦊cd", most), endOf("ab🦊cd", most)]).toEqual([beginning, end]);
});
