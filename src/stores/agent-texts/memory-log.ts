/** What an agent has noted on a day. */
export type MemoryLogEntry = { date: string; items: string[] };

const DAY = /^## (\d{4}-\d{2}-\d{2})/;
const noteIn = (line: string): string | undefined =>
  line.startsWith("- ") && line.trim().length > 1 ? line.slice(2).trim() : undefined;

/** The newest day first. Lines that are no notes aren't told. */
export function parseMemoryLogMarkdown(text: string): MemoryLogEntry[] {
  const entries: MemoryLogEntry[] = [];
  for (const line of text.split("\n")) {
    const date = DAY.exec(line)?.[1];
    if (date) entries.push({ date, items: [] });
    else {
      const note = noteIn(line);
      if (note !== undefined) entries.at(-1)?.items.push(note);
    }
  }
  return entries
    .filter(({ items }) => items.length > 0)
    .toSorted((a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0));
}

/**
 * The text without a day whose notes were `seen`. What the agent has noted on it since then stays there, and so does every
 * other byte.
 */
export function withoutDay(text: string, day: string, seen: readonly string[]): string {
  // A day's own part ends where the next one begins, or something else does.
  const parts = text.split(/(?<=\n)(?=##? )/).map((part) => {
    if (DAY.exec(part)?.[1] !== day) return part;
    const [heading = "", ...lines] = part.split(/(?<=\n)/);
    let isNew = false;
    const left = lines.filter((line) => {
      const note = noteIn(line);
      if (note !== undefined) isNew = !seen.includes(note);
      return isNew;
    });
    return left.length > 0 ? heading + left.join("") : "";
  });
  return parts.join("");
}
