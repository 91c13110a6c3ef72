import { taskRunPresentation } from "#src/utils/schedule/runs/run-presentation.ts";
import { type Row, timeOf } from "../row.ts";

const line = "- The pump ran for 42 minutes and used 1.3 kWh.\n";
const documents = Array.from(
  { length: 1000 },
  (_, at) =>
    `# Cron Job: Power ${at}\n\n**Run Time:** 2026-12-08 07:00:12\n\n## Response\n\n${line.repeat(410)}\n**Status:** ok\n`,
);

export default {
  name: "Reading 1,000 run documents of 20 KB, beside splitting them into lines",
  unit: "ms",
  reference: "split",
  goal: { ratio: 10 },
  rounds: 15,
  prepare: () =>
    Promise.resolve({
      ours: () => timeOf(() => documents.map((content) => taskRunPresentation({ content }))),
      reference: () => timeOf(() => documents.map((content) => content.split("\n").length)),
    }),
} satisfies Row;
