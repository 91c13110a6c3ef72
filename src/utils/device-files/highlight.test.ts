import { expect, test } from "vitest";
import { parseSnippetSegments, splitTextByKeyword } from "./highlight.ts";

/** What is found stands in brackets. */
const told = (segments: ReturnType<typeof splitTextByKeyword>) =>
  segments.map(({ text, highlighted }) => (highlighted ? `[${text}]` : text)).join("|");

test.each([
  ["The ROOF of the roof", " roof ", "The |[ROOF]| of the |[roof]"],
  ["50*2.txt", "*", "50|[*]|2.txt"],
  ["Plan.txt", "", "Plan.txt"],
  ["", "x", ""],
])("in %j the words %j are found", (text, keyword, found) =>
  expect(told(splitTextByKeyword(text, keyword))).toBe(found),
);

test.each([
  ["a <MARK>roof</mark> of slates", "a |[roof]| of slates"],
  ["all <mark>to the end", "all |[to the end]"],
  ["<mark></mark>", ""],
  ["without a mark, the roof", "without a mark, the |[roof]"],
])("of %j the device's marks are shown", (snippet, found) =>
  expect(told(parseSnippetSegments(snippet, "roof"))).toBe(found),
);
