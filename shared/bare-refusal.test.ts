import { expect, test } from "vitest";
import { isBareRefusal } from "./bare-refusal.ts";

test.each<[answer: unknown, expected: boolean]>([
  [{ success: false }, true],
  [{ ok: false, reason: "busy" }, true],
  [{ error: { message: "not today" } }, true],
  [{ error: null, errors: ["not today"] }, true],
  // What was done isn't told as refused: the user would pay, or send, a second time.
  [{ success: true, errors: [] }, false],
  [{ ok: true, error: {} }, false],
  [{ success: true, error: "the receipt comes later" }, false],
  [{ errors: [] }, false],
  [{ message: "done" }, false],
  [{}, false],
  [{ success: false, redirect_url: "https://example.com" }, false],
  [["error"], false],
])("%j is a refusal and nothing else: %s", (answer, expected) => {
  expect(isBareRefusal(answer)).toBe(expected);
});
