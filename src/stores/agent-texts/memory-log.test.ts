import { expect, test } from "vitest";
import { parseMemoryLogMarkdown, withoutDay } from "./memory-log.ts";

const LOG = [
  "# 会话记忆日志\r\n\r\nWritten by Keeper\r\n\r\n",
  "## 2026-05-01 evening\r\n- a \r\n* not a note\r\n  - nor this\r\n\r\n",
  "## 2026-05-03\n- c\n-nor this\n- d\n\n",
  "## 2026-05-01\n- b\n",
  "## Plans\n\nNo day, and kept\n",
  "## 2026-05-02\n\n",
] as const;

test("a log reads as days, the newest first, and days without notes are none", () => {
  expect(parseMemoryLogMarkdown(LOG.join(""))).toEqual([
    { date: "2026-05-03", items: ["c", "d"] },
    { date: "2026-05-01", items: ["a"] },
    { date: "2026-05-01", items: ["b"] },
  ]);
});

test("a day goes with all its parts, and nothing else changes", () => {
  expect(withoutDay(LOG.join(""), "2026-05-01", ["a", "b"])).toBe([LOG[0], LOG[2], LOG[4], LOG[5]].join(""));
  expect(withoutDay(LOG.join(""), "2026-05-04", [])).toBe(LOG.join(""));
});

test("what an agent notes on a day while the user deletes it stays", () => {
  const since = "- e\n  goes on\n";
  expect(withoutDay(`## 2026-05-03\n- c\n- d\n${since}\n## Plans\n`, "2026-05-03", ["c", "d"])).toBe(
    `## 2026-05-03\n${since}\n## Plans\n`,
  );
});
