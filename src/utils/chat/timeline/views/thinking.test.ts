import { expect, test } from "vitest";
import { readableThought, thinkingSnippet } from "./thinking.ts";

test.each([
  ["**Planning**\n\nI need **one**, f(x)**2 and a ** b.", "Planning\n\nI need one, f(x)**2 and a ** b."],
  ["* item\n* 是***重点***内容", "* item\n* 是重点内容"],
])("%j is thought in plain words, however much of it is there", (text, words) => {
  expect(readableThought(text)).toBe(words);
  for (let end = 1; end <= text.length; end++) {
    const told = readableThought(text.slice(0, end));
    expect(readableThought(text.slice(0, end + 1)).startsWith(told.trimEnd())).toBe(true);
  }
});

test("a thought in one line is its newest one", () => {
  expect(thinkingSnippet("First\n- **Second** `one`\n")).toEqual({ key: "6", text: "Second one" });
});
