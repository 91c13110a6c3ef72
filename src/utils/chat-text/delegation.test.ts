import { expect, test } from "vitest";
import { logLine } from "#shared/delegation-log.ts";
import { humanizeDelegationGoal } from "./delegation-goal.ts";
import { splitTableCells, stripMarkdownTablePipes } from "./markdown-tables.ts";
import { MAX_TRANSCRIPT_ITEMS, readOn, stepPreview, summarizeTranscript } from "./transcript.ts";

const log = [
  logLine("assistant", "First thought"),
  logLine("assistant", "Better:\r\nC:\\new\u2028file"),
  logLine("tool", 'read_file "/a/My notes.md"'),
  "[12:00:01] tool: write_file /out/b.csv\n",
  "system: reset\n",
  logLine("tool", "???"),
  logLine("assistant", "Now the rest"),
  logLine("tool", "patch '/out/b.csv' and '/out/c.md'"),
  logLine("final", "status=completed duration=12.6s summary: Two files.\nDone."),
].join("");

test("a log becomes what was said and what was then done", () => {
  const read = summarizeTranscript(log);
  expect(read).toMatchObject({
    stages: [
      {
        narration: "Better:\r\nC:\\new\u2028file",
        steps: [{ tool: "read_file", preview: "My notes.md" }, { preview: "b.csv" }],
      },
      { narration: "Now the rest", steps: [{ tool: "patch" }] },
    ],
    stepCount: 3,
    writtenFiles: ["b.csv", "c.md"],
    lastAction: { tool: "patch", preview: "b.csv" },
    lastAssistantText: "Now the rest",
    status: "completed",
    durationSeconds: 13,
    summary: "Two files.\nDone.",
    dropped: 0,
  });
  const open = summarizeTranscript(logLine("tool", "terminal ls"));
  expect([open.status, open.durationSeconds, open.summary, open.stages]).toEqual([
    undefined,
    undefined,
    undefined,
    [{ steps: [{ tool: "terminal", args: "ls", preview: "ls" }] }],
  ]);
});

test("it is the same in whatever pieces it comes, and what was read stays as it is", () => {
  let read = summarizeTranscript("");
  for (const piece of log.match(/.{1,7}/gs) ?? []) {
    const before = structuredClone(read);
    const next = readOn(read, piece);
    expect(read).toEqual(before);
    read = next;
  }
  expect(read).toEqual(summarizeTranscript(log));
});

test("of an endless log the newest part is kept, and everything is counted", () => {
  const lines = Array.from({ length: MAX_TRANSCRIPT_ITEMS / 2 + 5 }, (_, at) => {
    return logLine("assistant", `${at}`) + logLine("tool", `terminal ${at}`);
  });
  const half = lines.length >> 1;
  const read = readOn(readOn(summarizeTranscript(""), lines.slice(0, half).join("")), lines.slice(half).join(""));
  expect(read.stages.at(0)).toMatchObject({ narration: "5" });
  expect([read.stepCount, read.dropped, read.stages.length]).toEqual([lines.length, 10, lines.length - 5]);
  const alone = summarizeTranscript(logLine("tool", "terminal x").repeat(MAX_TRANSCRIPT_ITEMS + 3));
  expect([alone.stages[0]?.steps.length, alone.dropped]).toEqual([MAX_TRANSCRIPT_ITEMS, 3]);
});

test.each([
  ["read_file", "notes.md", "notes.md"],
  ["terminal", "cat /var/log/a.txt | head", "a.txt"],
  ["web_fetch", '"https://a.example/b/c?d=1"', "https://a.example/b/c?d=1"],
  ["web_search", '"two   words"', "two words"],
  ["web_search", "x".repeat(200), `${"x".repeat(120)}…`],
  ["todo", " ", undefined],
])("%s with %s shows %s", (tool, args, expected) => {
  expect(stepPreview(tool, args)).toBe(expected);
});

test.each([
  ["整理菜谱 `/a/b.md`，并保存为", "整理菜谱"],
  ["整理菜谱，并保存为 `/a/b.md`", "整理菜谱"],
  ["把结果写入 `x`。然后结束", "把结果"],
  ["整理菜谱，并且存到 `/a/b.md`", "整理菜谱"],
  ["把表格合并保存为 `/a/b.xlsx`", "把表格合并"],
  ["清理缓存", "清理缓存"],
  ["Find a flat. Then write it down", "Find a flat"],
  ["Put v1.2 of ../notes.md on example.com... Then stop", "Put v1.2 of ../notes.md on example.com"],
  ["  Compare   trains: ", "Compare trains"],
  ["`only code` ", "`only code`"],
  [".gitignore needs a line", ".gitignore needs a line"],
])("%s is called %s", (goal, title) => {
  expect(humanizeDelegationGoal(goal)).toBe(title);
});

test("tables become plain lines, code and loose bars stay", () => {
  const table = [
    "| A | B |",
    "| --- | ---: |",
    "| 1 \\| 2 | 3 |",
    "x | y",
    "",
    "a | b",
    "~~~",
    "| A |",
    "| - |",
    "~~~",
  ];
  expect(stripMarkdownTablePipes(table.join("\r\n"))).toBe("A · B\n1 | 2 · 3\nx · y\n\na | b\n~~~\n| A |\n| - |\n~~~");
  expect(stripMarkdownTablePipes("no table\r\n")).toBe("no table\r\n");
  expect(["", "|", "a", "a|b|", "|a\\|"].map(splitTableCells)).toEqual([[""], [""], ["a"], ["a", "b"], ["a|"]]);
});
