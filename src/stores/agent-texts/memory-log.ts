/** What an agent has noted on a day. */
export type MemoryLogEntry = { date: string; items: string[] };

const DAY = /^## (\d{4}-\d{2}-\d{2})/;
/** Where a day's own part ends: the next one begins, or something else does. */
const HEADING = /^##? /;

/** The newest day first. Lines that are no notes aren't told. */
export function parseMemoryLogMarkdown(text: string): MemoryLogEntry[] {
  const entries: MemoryLogEntry[] = [];
  for (const line of text.split("\n")) {
    const date = DAY.exec(line)?.[1];
    if (date) entries.push({ date, items: [] });
    else if (line.startsWith("- ") && line.trim().length > 1) entries.at(-1)?.items.push(line.slice(2).trim());
  }
  return entries
    .filter(({ items }) => items.length > 0)
    .toSorted((a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0));
}

/** The text without what was noted on a day. Every other byte stays. */
export function withoutDay(text: string, day: string): string {
  let isOfDay = false;
  const kept = text.split(/(?<=\n)/).filter((line) => {
    if (HEADING.test(line)) isOfDay = DAY.exec(line)?.[1] === day;
    return !isOfDay;
  });
  return kept.join("");
}
