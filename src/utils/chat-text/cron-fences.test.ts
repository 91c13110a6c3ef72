import { expect, test } from "vitest";
import { cronSummaries, parseCronFence, stripCronSummaryFence } from "./cron-fences.ts";

const data = { job_id: "j1", name: "Water the plants", schedule: "0 9 * * *", next_run_at: "2026-03-01T09:00:00Z" };
const block = (label: string, value: unknown = data) => `\`\`\`${label}\n${JSON.stringify(value)}\n\`\`\``;
const summary = {
  jobId: "j1",
  name: "Water the plants",
  schedule: "0 9 * * *",
  prompt: "",
  nextRunAt: "2026-03-01T09:00:00Z",
  timezone: null,
};

test.each([
  ["text around the block", `Done.\n${block("cron-summary")}\nAll wet.`, { preBody: "Done.", postBody: "All wet." }],
  ["a bare JSON message", JSON.stringify(data), { preBody: "", postBody: "" }],
  ["an older label", `${block("cron")}\nAll wet.`, { preBody: "", postBody: "All wet." }],
  [
    "a code fence inside a text of the data",
    block("cron-summary", { ...data, note: "run ```ls``` first" }),
    { preBody: "", postBody: "" },
  ],
  [
    "tool calls written behind the block",
    `${block("cron-summary")}<｜DSML｜calls><｜DSML｜invoke>x</｜DSML｜invoke></｜DSML｜calls>\nAll wet.`,
    { preBody: "", postBody: "All wet." },
  ],
])("reads %s", (_, content, expected) => {
  expect(parseCronFence(content)).toEqual({ ...expected, summary });
});

test.each([
  ["a damaged block, though a valid older one follows", `\`\`\`cron-summary\n{\n\`\`\`\n${block("cron")}`],
  ["JSON that only looks alike", block("json", { ...data, next_run_at: undefined })],
  ["a field of the wrong type", block("cron", { ...data, timezone: 5 })],
  ["ordinary text", "Nothing here."],
])("refuses %s", (_, content) => {
  expect(parseCronFence(content)).toBeNull();
});

test("files of a run keep their device path, name and type", () => {
  const files = [{ path: " /data/agents/a/plants.png ", mime: "IMAGE/PNG", size: 3 }, { path: " " }, "x"];
  expect(parseCronFence(block("cron-summary", { name: "n", attachments: files }))?.summary.attachments).toEqual([
    { type: "image", name: "plants.png", url: "", path: "/data/agents/a/plants.png", size: 3, mimeType: "IMAGE/PNG" },
  ]);
});

test.each([
  ["closed", `Done.\n${block("cron-summary")}\nAll wet.`, "Done.\n\nAll wet."],
  ["cut off before its end", 'Done.\n```cron-summary\n{"name":"Wat', "Done.\n"],
  ["of another kind", `Done.\n${block("json")}`, `Done.\n${block("json")}`],
  ["a cron example that is no data", "```cron\n0 9 * * *\n```", "```cron\n0 9 * * *\n```"],
])("strips a block %s", (_, content, expected) => {
  expect(stripCronSummaryFence(content)).toBe(expected);
});

test("each task that a reply speaks of is there once", () => {
  const other = { ...data, job_id: "j2", name: "Feed the cat" };
  const [one, two] = [block("cron-summary"), block("cron-summary", other)];
  expect(cronSummaries(`Both are planned.\n${one}\nAnd:\n${two}\n${one}`)).toEqual({
    summaries: [summary, { ...summary, jobId: "j2", name: "Feed the cat" }],
    isHead: false,
  });
});
