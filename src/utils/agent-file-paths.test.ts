import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { extractArtifactAgentFilePaths, wrapAgentFilePaths } from "./agent-file-paths.ts";

const A = "/data/agents/a1/output/tide.pdf";
const B = "/volume1/subvol/agents/data/a1/plan.final.md";

test.each([
  ["bare paths, without the punctuation around them", `See ${A}, ${B}. (${A})`, [A, B, A]],
  ["Chinese text right beside", `保存到${A}里。`, [A]],
  ["relative paths of the agent", "In output/tide.pdf and \noutput/b/c.md", [A, "/data/agents/a1/output/b/c.md"]],
  ["code spans before bare paths", `${B} and \`${A}\``, [A, B]],
  ["a code span with blanks in the name", "`/data/agents/a1/my tide.pdf`", ["/data/agents/a1/my tide.pdf"]],
  ["no code span that holds more than a path", `\`output/a.md and ${A}\``, []],
  ["no fenced code, whatever closes it wrongly", `~~~~\n~~~\n${A}\n\`\`\`\`\n~~~~ x\n${A}\n~~~~\n${B}`, [B]],
  ["text after four blanks, which open no fence", `    \`\`\`\n${A}`, [A]],
  ["no links and pictures", `[${A}](${B}) ![x](${A}) [![x](${A})](${B})`, []],
  ["no tags, also over two lines", `<img alt="a>b"\nsrc="${A}"> ${B}`, [B]],
  ["what follows a tag that has no end", `If a <b, "take" the first.\n\n${A}`, [A]],
  ["no addresses elsewhere", `https://x.org${A} ./output/a.md file://${A}`, []],
  ["no relative path inside another path", String.raw`/data/agents/a1\output/tide.pdf`, []],
  ["no folders", "/data/agents/a1/output/ and output/", []],
])("finds %s", (_, text, paths) => {
  expect(extractArtifactAgentFilePaths(text, "a1")).toEqual(paths);
});

test("without an agent, relative paths belong to nobody", () => {
  expect(extractArtifactAgentFilePaths("output/tide.pdf")).toEqual([]);
  expect(wrapAgentFilePaths("output/tide.pdf")).toBe("output/tide.pdf");
});

test.each([
  [`See ${A}, output/tide.pdf.`, `See \`${A}\`, \`${A}\`.`],
  [`\`${A}\` [x](${A}) a \` b ${A}`, `\`${A}\` [x](${A}) a \` b \`\`${A}\`\``],
  [`\`\`\`\n${A}\n\`\`\`\n${A}`, `\`\`\`\n${A}\n\`\`\`\n\`${A}\``],
])("wraps bare paths only: %s", (text, wrapped) => {
  expect(wrapAgentFilePaths(text, "a1")).toBe(wrapped);
});

test.each(["/data/agents/(", "[", "`a``", "![x](", "<a "])("a long line of %j is searched at once", (part) => {
  const line = part.repeat(30_000 / part.length);
  const search = () => [extractArtifactAgentFilePaths(line, "a1"), wrapAgentFilePaths(line, "a1")];
  expect(processorTime(search)).toBeLessThan(1000);
});
