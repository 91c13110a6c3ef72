const TOPICS = [
  ["Reading the file in pieces", "readPieces", "A file that is larger than the memory has to be read piece by piece."],
  ["Finding the line breaks", "splitLines", "A piece ends anywhere, also in the middle of a line or of a character."],
  ["Parsing one row", "parseRow", "Quoted fields may hold the separator, line breaks and doubled quotes."],
  ["Guessing the types", "guessType", "Numbers, dates and plain text are told apart by the first thousand rows."],
  ["Sorting without memory", "sortRuns", "Sorted runs go to disk and are merged at the end."],
  ["Joining two tables", "joinSorted", "Two sorted tables are joined in one pass, like closing a zip."],
  ["Telling the progress", "reportProgress", "People accept waiting when they can see how long it takes."],
  ["Stopping cleanly", "stopAll", "A cancelled import leaves nothing half written behind."],
] as const;

/** About 60 kB of Markdown with headings, tables, lists and code. */
export function longAnswer(): string {
  const parts = [
    "# Importing very large tables\n\nThis is the whole guide, from the first byte to the finished table.\n",
  ];
  for (let chapter = 1; parts.join("").length < 60_000; chapter++) {
    const [title, name, idea] = TOPICS[(chapter - 1) % TOPICS.length] ?? TOPICS[0];
    const rows = 1000 * 2 ** (chapter % 9);
    parts.push(`
## ${chapter}. ${title}

${idea} With ${rows.toLocaleString("en")} rows the simple way still works; beyond that the memory fills faster than the disk can follow. The version below keeps at most ${chapter * 4} MB, whatever the size of the table.

\`\`\`ts
export async function* ${name}(source: AsyncIterable<Uint8Array>, limit = ${chapter * 4} * 1024 * 1024) {
  let held: Uint8Array[] = [];
  let size = 0;
  for await (const piece of source) {
    held.push(piece);
    size += piece.length;
    if (size < limit) continue;
    yield held; // ${rows} rows at most
    held = [];
    size = 0;
  }
  if (size > 0) yield held;
}
\`\`\`

| Rows | Time | Memory |
| ---: | ---: | ---: |
| ${rows} | ${chapter * 3} ms | ${chapter} MB |
| ${rows * 10} | ${chapter * 31} ms | ${chapter * 4} MB |

- Measure with **your own** table; column counts matter more than rows.
- \`${name}\` never waits for the whole file.
`);
  }
  return parts.join("");
}
