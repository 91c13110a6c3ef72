import { unified } from "unified";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { protectedRanges } from "./code-ranges.ts";
import { markCjkEmphasis, walk } from "./cjk-emphasis.ts";
import { escapeIncompleteMathDelimiters, hasMathSyntax, normalizeMathDelimiters } from "./math.ts";

test.each([
  ["a `b` c", ["`b`"]],
  ["```js\n`x`\n```\nafter `y` z", ["```js\n`x`\n```\n", "`y`"]],
  ["````\n```\n````\nx", ["````\n```\n````\n"]],
  ["~~~\n```\nstill open", ["~~~\n```\nstill open"]],
  ["an ``odd ` one`` and `an open one", ["``odd ` one``", "`an open one"]],
  ["``` not `a` fence", ["``` not `a` fence"]],
])("code in %j", (source, code) => {
  expect(protectedRanges(source).map(({ start, end }) => source.slice(start, end))).toEqual(code);
});

test.each([
  [String.raw`so \(a+b\) is`, "so $a+b$ is"],
  [String.raw`so \\(a\\) stays`, String.raw`so \\(a\\) stays`],
  [String.raw`in \[x\] a line`, "in $$x$$ a line"],
  [String.raw`\(a\)\(b\)$c$`, "$a$<!---->$b$<!---->$c$"],
  ["so\n\\[\nx = 1\n\\]\nand", "so\n\n$$\nx = 1\n$$\n\nand"],
  ["\\[x\\]\n\nand", "$$\nx\n$$\n\nand"],
  ["1. so\n   \\[\n   x\n   \\]\n2. and", "1. so\n\n   $$\n   x\n   $$\n\n2. and"],
  ["$$ E = mc^2 $$", "$$\n E = mc^2\n$$"],
  ["$$\nx\n$$", "$$\nx\n$$"],
  ["so $$\nx\n$$ is, or \\[\ny\n\\] is", "so $$ x $$ is, or $$ y $$ is"],
  ["\\[\\] and \\(\\)", "\\[\\] and \\(\\)"],
  ["> so\n> - $$\n>   x\n>   $$", "> so\n> - $$\n>   x\n>   $$"],
  ["from $5 to $10, or $HOME and $PATH", "from \\$5 to \\$10, or \\$HOME and \\$PATH"],
  ["$5 and 10$ bills, but $2x + 3$ and $x$", "\\$5 and 10\\$ bills, but $2x + 3$ and $x$"],
  ["5$, now 10$; $5-$10, US$ 20", "5\\$, now 10\\$; \\$5-\\$10, US\\$ 20"],
  ["共$5（约$3），$a+b$", "共\\$5（约\\$3），$a+b$"],
  ["$5 ($x$ each)", "\\$5 ($x$ each)"],
  ["`\\(a\\) $5` and \\$5", "`\\(a\\) $5` and \\$5"],
  [String.raw`[a](https://x.test/b_\(c\)) \(d\)`, String.raw`[a](https://x.test/b_\(c\)) $d$`],
  ["https://x.test/?$a=1&$b=2, $5 or $x$", "https://x.test/?$a=1&$b=2, \\$5 or $x$"],
])("formulas of %j", (source, normal) => {
  expect(normalizeMathDelimiters(source)).toBe(normal);
});

test.each([
  ["half \\(a + ", "half \\\\(a + ", false],
  ["whole \\(a\\)", "whole \\(a\\)", true],
  ["a list \\[x\\] and \\[y", "a list \\[x\\] and \\\\[y", true],
  ["in code `\\(a` and `$x$`", "in code `\\(a` and `$x$`", false],
  ["[brackets] cost $5", "[brackets] cost $5", false],
])("what nothing closes stays as typed in %j", (source, escaped, isMath) => {
  expect([escapeIncompleteMathDelimiters(source), hasMathSyntax(source)]).toEqual([escaped, isMath]);
});

type Node = { type: string; value?: string; children?: Node[] };
const MARKS: Record<string, string> = { strong: "B", emphasis: "I", delete: "D" };
const parser = unified().use(remarkParse).use(remarkGfm, { singleTilde: false });
const shown = ({ type, value = "", children = [] }: Node): string => {
  const inner = value + children.map(shown).join("");
  return MARKS[type] ? `${MARKS[type]}(${inner})` : inner;
};

test.each([
  ["**注意：**水要热", "B(注意：)水要热"],
  ["**优点：**便宜又**好用**。", "B(优点：)便宜又B(好用)。"],
  ["他说**“`a` [b](https://x.test/_“c”_d)”**了", "他说B(“a b”)了"],
  ["他**多用了**，好。**注意：**夜，外**“温”**也", "他B(多用了)，好。B(注意：)夜，外B(“温”)也"],
  ["**note:**text", "**note:**text"],
  ["他说**“好”**了，又说*“不”*了", "他说B(“好”)了，又说I(“不”)了"],
  ["a*“好”*b", "a*“好”*b"],
  ["a**“好”**b", "aB(“好”)b"],
  ["他***“好”***了", "他***“好”***了"],
  ["他**“好\n”**了", "他**“好\n”**了"],
  ["第一行\n> 他**“好”**了", "第一行他B(“好”)了"],
  ["- 他**“好”**了\n  她__“坏”__了", "他B(“好”)了\n她B(“坏”)了"],
  ["他**$5：**了", "他**$5：**了"],
  ["价格是**$1,299**起，他说**好**了", "价格是B($1,299)起，他说B(好)了"],
  ["原价~~￥1,299~~现价**￥999**，或~~$99~~$9，3~5天", "原价D(￥1,299)现价B(￥999)，或D($99)$9，3~5天"],
  ["**总价：$5**，他说**“好”**了", "B(总价：$5)，他说B(“好”)了"],
  ["改**.env**吧，用**、**隔开", "改B(.env)吧，用B(、)隔开"],
  ["&amp;他**“好”**了", "&他B(“好”)了"],
  ["snake_case_“好”_了", "snake_case_“好”_了"],
  ["`**“好”**了`", "**“好”**了"],
])("emphasis beside Chinese punctuation in %j", (source, expected) => {
  const tree = parser.parse(markCjkEmphasis(source));
  walk(tree);
  expect(shown(tree)).toBe(expected);
});

const long = 200_000;
test.each(["\\(", "\\[", "$", "$$", "$a", "`", "```\n", "\\", "**“", "`a`*“", " ", "\n", "$$x$$", "\\[x\\]\n"])(
  "a reply of nothing but %j takes no time",
  (part) => {
    const text = part.repeat(long / part.length);
    const repair = () => {
      normalizeMathDelimiters(text);
      escapeIncompleteMathDelimiters(text);
      hasMathSyntax(text);
      markCjkEmphasis(text);
    };
    expect(processorTime(repair)).toBeLessThan(2000);
  },
);
