import { expect, test } from "vitest";
import { CREATION_OPEN, CREATION_RESULT_OPEN } from "#shared/chat-wire.ts";
import { cleanTimelineText } from "./clean-timeline-text.ts";
import { extractThinkBlock } from "./think-block.ts";

test.each([
  ["", "", "", false],
  ["  <think>", "", "", true],
  ["\n<think> a\n", "a", "", true],
  ["<think> a </think>\n\n Yes. <think>b</think>", "a", "Yes. <think>b</think>", false],
  ["  First. <think>b</think>", "", "  First. <think>b</think>", false],
  ["<Think>a</Think>", "", "<Think>a</Think>", false],
])("thinking inside the answer: %j", (raw, thinking, body, inThinking) =>
  expect(extractThinkBlock(raw)).toEqual({ thinking, body, inThinking }),
);

const wizard = "```morvane-schedule-wizard\n{}\n```";

test.each([
  [`Sure.\n\n🕐 Every Monday\n${wizard}\n\nAnything else?`, "Sure.\n\n\n\n\nAnything else?"],
  [`Sure.\n${wizard}`, "Sure."],
  ["Sure.\n🕐 Every Mon\n```morvane-schedule-wizard\n{", "Sure."],
  ["Before.\n<!-- morvane-app --><html><!-- /morvane-app -->\nAfter.", "Before.\n\nAfter."],
  ["```morvane-connector-setup\n{}\n```\nDone.", "Done."],
  ["<think>Hm</think>\nYes.", "Yes."],
  ["<think>Hm", ""],
  ['HTTP 402 {"success": false, "error": "insufficient credits"}', ""],
  ["Costs 402 €.", "Costs 402 €."],
])("%j reads %j", (raw, text) => expect(cleanTimelineText(raw)).toBe(text));

test.each([CREATION_OPEN, CREATION_RESULT_OPEN])("what is still on its way doesn't show: %s", (open) => {
  const half = `Here.\n${open} eyJ2`;
  expect([cleanTimelineText(half, true), cleanTimelineText(half)]).toEqual(["Here.", half]);
  const unreadable = `${half} --> Done.`;
  const example = `Write \`${open}\` so`;
  expect(cleanTimelineText(example, true)).toBe(example);
  if (open === CREATION_RESULT_OPEN) expect(cleanTimelineText(unreadable, true)).toBe(unreadable);
});
