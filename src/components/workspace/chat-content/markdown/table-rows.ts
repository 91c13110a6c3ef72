import { isTableDelimiter, splitTableCells } from "#src/utils/chat-text/markdown-tables.ts";

/** Reads a table by its lines, so that a growing one is never parsed again as a whole. */
export type Alignment = "left" | "right" | "center" | undefined;
export type TableLines = { header: string; delimiter: string; rows: string[] };

const MAX_COLUMNS = 100;

export const alignmentsOf = (delimiter: string): Alignment[] =>
  splitTableCells(delimiter).map((cell) => {
    const [left, right] = [cell.startsWith(":"), cell.endsWith(":")];
    return left && right ? "center" : right ? "right" : left ? "left" : undefined;
  });

/** Nothing when the lines are text that merely begins with a bar. A growing one may still become a table. */
export function tableLines(text: string, isOpen: boolean): TableLines | undefined {
  const [header = "", delimiter = "", ...rows] = text.split("\n");
  const isBeginning = isOpen && rows.length === 0 && /^[\s|:-]*$/.test(delimiter);
  if (splitTableCells(header).length > MAX_COLUMNS) return undefined;
  const isTable = isTableDelimiter(delimiter, header);
  return isTable || isBeginning ? { header, delimiter, rows: rows.filter((row) => row.trim()) } : undefined;
}
