import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { growingHighlight } from "./highlight-code.ts";
import { highlight } from "./highlighter.ts";

test.each([
  ["c", "word "],
  ["typescript", "a"],
  ["ini", "--"],
])("a text that isn't %s doesn't stop the page: %j", (language, part) => {
  const colour = growingHighlight(highlight, language);
  const text = part.repeat(90_000 / part.length);
  const arrives = () => [24_000, 48_000, 90_000].forEach((length) => colour(text.slice(0, length)));
  expect(processorTime(arrives)).toBeLessThan(4000);
});
