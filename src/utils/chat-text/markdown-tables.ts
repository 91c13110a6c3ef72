import { mapOutsideFences } from "./code-ranges.ts";

/** The cells of a table's row. A bar with a backslash before it belongs to the text. */
export function splitTableCells(row: string): string[] {
  const cells = row
    .trim()
    .replace(/^\|/, "")
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll("\\|", "|"));
  if (cells.length > 1 && cells.at(-1) === "") cells.pop();
  return cells;
}

/** Whether the line sets the header above it apart from the rows below. */
export function isTableDelimiter(line: string, header: string): boolean {
  const cells = splitTableCells(line);
  return cells.every((cell) => /^:?-+:?$/.test(cell)) && cells.length === splitTableCells(header).length;
}

const isRow = (line: string | undefined): line is string => line?.includes("|") === true;
const plainRow = (row: string): string => splitTableCells(row).filter(Boolean).join(" · ");

function flatten(text: string): string {
  const lines = text.split("\n");
  const flat: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!;
    if (!isRow(line) || !isTableDelimiter(lines[at + 1] ?? "", line)) {
      flat.push(line);
      continue;
    }
    flat.push(plainRow(line));
    for (at++; isRow(lines[at + 1]); at++) flat.push(plainRow(lines[at + 1]!));
  }
  return flat.join("\n");
}

/** Tables as plain lines, for places that can't draw them. */
export const stripMarkdownTablePipes = (text: string): string =>
  text.includes("|") ? mapOutsideFences(text.replaceAll("\r\n", "\n"), flatten) : text;
