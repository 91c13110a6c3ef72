import { buildDayRecords } from "#main/portable-memory/days/records.ts";
import { renderDayMarkdown } from "#main/portable-memory/days/markdown.ts";
import { readEvent } from "#main/portable-memory/journal/event.ts";
import { memoryEvents } from "../memory-events.ts";
import { type Row, timeOf } from "../row.ts";

export default {
  name: "Making a readable day of 50,000 events",
  unit: "ms",
  reference: "JSON.parse",
  goal: { ratio: 15 },
  rounds: 5,
  prepare() {
    const lines = memoryEvents(50_000).map((event) => JSON.stringify(event));
    const ours = () =>
      renderDayMarkdown(buildDayRecords(lines.flatMap((line) => readEvent(line) ?? [])), "2024-05-01", 0);
    return {
      ours: () => timeOf(ours),
      reference: () => timeOf(() => lines.map((line) => JSON.parse(line) as unknown)),
    };
  },
} satisfies Row;
