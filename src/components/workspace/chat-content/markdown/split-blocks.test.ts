import { expect, test } from "vitest";
import { growingSplit, splitMarkdownBlocks } from "./split-blocks.ts";

test.each<[string, string[]]>([
  ["one\ntwo\n\nthree\n\n\n", ["one\ntwo", "three"]],
  ["# T\ntext\n***\n> a\nlazy\n\n> b", ["# T", "text", "***", "> a\nlazy", "> b"]],
  ["Title\n---\ntext", ["Title\n---\ntext"]],
  ["text\n```js\na\n\n# b\n```\nafter", ["text", "```js\na\n\n# b\n```", "after"]],
  ["````\n```\n````\na", ["````\n```\n````", "a"]],
  ["```\nopen\n\nstill", ["```\nopen\n\nstill"]],
  ["- a\n\n  more\n\n- b\n  - c\n\nafter", ["- a\n\n  more\n\n- b\n  - c", "after"]],
  ["1. a\n   ```\n   x\n   ```\nafter", ["1. a\n   ```\n   x\n   ```", "after"]],
  ["1. a\n```\nx\n```\n2. b", ["1. a", "```\nx\n```", "2. b"]],
  ["- a\n* b\n1. c\n1) d", ["- a", "* b", "1. c", "1) d"]],
  ["about\n1990. A year\n- a", ["about\n1990. A year", "- a"]],
  ["see:\n| a | b |\n|---|---|\n| 1 | 2 |\nafter", ["see:", "| a | b |\n|---|---|\n| 1 | 2 |", "after"]],
  ["    code\n\n    more\n\ntext", ["    code\n\n    more", "text"]],
  ["$$\na\n\nb\n$$\nafter\n\n\\[\n\nc\n\\]", ["$$\na\n\nb\n$$", "after", "\\[\n\nc\n\\]"]],
  [`$$\n${"a ".repeat(2100)}\n\nb`, [`$$\n${"a ".repeat(2100).trimEnd()}`, "b"]],
  ["    code\n```\na\n\n# b\n```", ["    code", "```\na\n\n# b\n```"]],
  ["[^1]: note\n\n    more", ["[^1]: note\n\n    more"]],
  ["\n\n  \n", []],
])("blocks of %j", (text, blocks) => {
  expect(splitMarkdownBlocks(text)).toEqual(blocks);
});

test.each([
  { blocks: 2, chars: Infinity },
  { blocks: Infinity, chars: 7 },
])("leaves one block behind the limit, and cuts that without one: %j", (limits) => {
  const text = "a\n\nb\n\nc\n\nd";
  const grow = growingSplit();
  expect([grow("a\n\nb", limits), grow(text, limits), grow(text)]).toEqual([
    ["a", "b"],
    ["a", "b", "c\n\nd"],
    ["a", "b", "c", "d"],
  ]);
});

/** Numbers that look random and are the same in every run. */
const numbers = (seed: number) => () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;
const LINES = [
  "",
  "",
  "text",
  "  in",
  "    far in",
  "- a",
  "  - b",
  "1. c",
  "12",
  "> q",
  "# H",
  "---",
  "```",
  "```js",
  "| a | b |",
];
LINES.push("|---|---|", "$$", "\\[", "\\]", "* * *", "[x]: y", "**b", "``");

test("a text that grows has the blocks that it has in the end", () => {
  for (let seed = 1; seed <= 300; seed++) {
    const next = numbers(seed * 7919);
    const text = Array.from({ length: 14 }, () => LINES[Math.floor(next() * LINES.length)]).join("\n");
    const grow = growingSplit();
    for (let end = 0; end < text.length; end += 1 + Math.floor(next() * 9)) grow(text.slice(0, end));
    expect([seed, grow(text)]).toEqual([seed, splitMarkdownBlocks(text)]);
  }
});

test("a text that takes the place of another one keeps its beginning", () => {
  const grow = growingSplit();
  grow("\n\nbefore");
  expect(grow("words\n\nafter")).toEqual(["words", "after"]);
});
