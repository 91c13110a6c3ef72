import { expect, test } from "vitest";
import { isRecent } from "./is-recent.ts";

test("what was noted before the clock was set back isn't recent for hours", () => {
  expect([isRecent(1000, 50, 1049), isRecent(1000, 50, 1050), isRecent(30_000_000, 50, 1000)]).toEqual([
    true,
    false,
    false,
  ]);
});
