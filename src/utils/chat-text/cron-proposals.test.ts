import { expect, test } from "vitest";
import { cleanTimelineText } from "./clean-timeline-text.ts";
import { normalizeDeliver, parseCronActionPreview } from "./cron-proposals.ts";

const block = (value: unknown, label = "morvane-cron-action") =>
  `\`\`\`${label}\n${typeof value === "string" ? value : JSON.stringify(value)}\n\`\`\``;
const proposed = { mode: "create", name: "Water", deliver: { mode: "origin" }, schedule: "0 9 * * 1", prompt: "Go" };

test("a proposal is read with what stands around it", () => {
  const text = `Shall I?\n\n${block({ ...proposed, schedule_human: "Fridays", changedFields: [1, ...Array(20).fill("name")] })}\n\nSay so.`;
  expect(parseCronActionPreview(text)).toEqual({
    preBody: "Shall I?",
    postBody: "Say so.",
    cronTask: {
      mode: "create",
      name: "Water",
      schedule: "Fridays",
      scheduleRaw: "0 9 * * 1",
      cronExpr: "0 9 * * 1",
      prompt: "Go",
      action: "Go",
      deliver: { mode: "origin" },
      status: "pending",
      changedFields: Array(16).fill("name"),
    },
  });
});

test.each([
  ["a deletion of nothing", { mode: "delete", name: "Water" }],
  ["a task without a place for its results", { ...proposed, deliver: undefined }],
  ["a list as a place", { ...proposed, deliver: [] }],
  ["something else", { ...proposed, mode: "burn" }],
  ["a damaged block", '{"mode": "create"'],
])("%s is no proposal, and never shown", (_, value) => {
  const text = `Yes.\n${block(value)}\nDone.`;
  expect([parseCronActionPreview(text), cleanTimelineText(text)]).toEqual([null, "Yes.\n\nDone."]);
});

test.each([
  [
    { mode: "specified", send_to: { channel: " slack ", chat_name: "home" } },
    { channel: "slack", chatName: "home", chatType: "group" },
  ],
  [{ mode: "specified", sendTo: { channel: "slack", chat_name: " ", chatName: "home" } }, null],
  [{ mode: "specified" }, null],
])("the place %j", (value, sendTo) => {
  expect(normalizeDeliver(value)).toEqual(sendTo && { mode: "specified", sendTo });
});

const json = '{"name":"W","job_id":"j","text":"a ``` } \\" b"}';
const WORDS = "These stay: 🕐 9:00 dentist, 🕐 11:00 school.";

// Whole, cut off, closed on the same line, forgotten to close, and one after the other.
test.each(["morvane-cron-action", "cron-summary", "morvane-schedule-wizard"])(
  "no data of a %s is ever read",
  (label) => {
    const open = `\`\`\`${label}\n`;
    const texts: [string, string[]][] = [
      [`${WORDS}\n\n${block(json, label)}\nAfter.`, [WORDS, "After."]],
      [`${WORDS}\n\n${open}${json.slice(0, 20)}`, [WORDS]],
      [`${WORDS}\n\n${open}${json}\`\`\`\n\nAfter.`, [WORDS, "After."]],
      [`${WORDS}\n\n${open}${json}\n\nAfter.`, [WORDS, "After."]],
      [`${WORDS}\n\n${block(json, label)}\nBetween.\n${open}${json.slice(0, 9)}`, [WORDS, "Between."]],
      [`${WORDS}\n\n\`\`\`${label}`, [WORDS]],
    ];
    for (const [text, words] of texts) expect(cleanTimelineText(text).split(/\n+/).filter(Boolean)).toEqual(words);
  },
);
