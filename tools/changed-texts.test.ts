import { expect, test } from "vitest";
import { leftBehind, quotes, type TextChange } from "./changed-texts.ts";

const change = (language: string, key: string, before: string, after?: string): TextChange => ({
  language,
  key,
  before,
  after,
});

test("a sentence that says something else in English alone is told, whatever forms other languages have", () => {
  const changes = [
    change("en", "a:empty", "Empty the bin", "Clear the bin"),
    change("en", "a:files_other", "{{count}} files", "{{count}} photos"),
    change("en", "a:gone", "Gone"),
    ...["zh-CN", "zh-TW", "de", "es", "fr", "it", "ja"].map((language) => change(language, "a:empty", "1", "2")),
    ...["zh-CN", "zh-TW", "de", "es", "fr", "ja", "ko"].map((language) => change(language, "a:files_many", "1", "2")),
  ];
  expect(leftBehind(changes).map(({ key, languages }) => [key, ...languages])).toEqual([
    ["a:empty", "ko"],
    ["a:files_other", "it"],
  ]);
});

test.each<[string, string, string | undefined, boolean]>([
  [`getByRole("button", { name: "Empty the bin" })`, "Empty the bin", "Clear the bin", true],
  [`findByText(/^Empty the/)`, "Empty the bin", "Clear the bin", true],
  [`findByText(/the bin/)`, "Empty the bin", "Clear the bin", false],
  [`findByText("3 files left")`, "{{count}} files left", "{{count}} files more", true],
  [`findByText("Delete")`, "Delete", undefined, true],
  [`type: "empty"`, "Empty the bin", undefined, false],
  [`findByText("Robin")`, "{{name}}", "{{name}}, you", false],
])("%s looks for what was %j and is %j: %s", (source, before, after, isFound) => {
  expect(quotes(source, [change("en", "a:b", before, after)]).length > 0).toBe(isFound);
});
