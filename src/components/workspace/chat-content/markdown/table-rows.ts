import { isTableDelimiter, splitTableCells } from "#src/utils/chat-text/markdown-tables.ts";

/** Reads a table by its lines, so that a growing one is never parsed again as a whole. */
export type Alignment = "left" | "right" | "center" | undefined;
export type TableLines = { header: string; delimiter: string; rows: string[] };

const MAX_COLUMNS = 1000;
/** Nobody waits longer for a line that may well be a sentence about |x|. */
const MAX_UNDECIDED = 300;

export const alignmentsOf = (delimiter: string): Alignment[] =>
  splitTableCells(delimiter).map((cell) => {
    const [left, right] = [cell.startsWith(":"), cell.endsWith(":")];
    return left && right ? "center" : right ? "right" : left ? "left" : undefined;
  });

/** "text" when the lines merely begin with a bar, "undecided" as long as a growing one may still become a table. */
export function tableLines(text: string, isOpen: boolean): TableLines | "text" | "undecided" {
  const [header = "", delimiter = "", ...rows] = text.split("\n");
  if (splitTableCells(header).length > MAX_COLUMNS) return "text";
  // How many columns there are, and where their words stand, is only known once the second line is complete.
  const isBeginning = isOpen && rows.length === 0 && /^[\s|:-]*$/.test(delimiter);
  if (isBeginning && text.length < MAX_UNDECIDED) return "undecided";
  return isTableDelimiter(delimiter, header) ? { header, delimiter, rows: rows.filter((row) => row.trim()) } : "text";
}

export type ColumnWidth = { width: number; minWidth?: number };
/** What the longest text of a column may count, and the room that the column then asks for. */
const WIDTHS: (ColumnWidth & { longest: number })[] = [
  { longest: 12, width: 120 },
  { longest: 28, width: 220 },
  { longest: Infinity, width: 400, minWidth: 170 },
];
const MEASURED_ROWS = 20;
/** More columns than these are scrolled in any case, so a date or a short name can stay on one line in each. */
const COLUMNS_IN_VIEW = 7;
const ROOM_FOR_A_DATE = 108;

/** An address behind its words doesn't show, and characters of East Asia are twice as wide. */
function widthOfText(cell: string): number {
  let width = 0;
  for (const char of cell.replace(/\]\([^)]*\)?/g, "")) width += char > "\u2e7f" ? 2 : 1;
  return width;
}

/**
 * The room that the columns ask for, in steps so coarse that the headings of a growing table stay where they are. The
 * browser alone would move them with every word.
 */
export function columnWidths({ header, rows }: TableLines): ColumnWidth[] {
  const first = [header, ...rows.slice(0, MEASURED_ROWS)].map(splitTableCells);
  const least = first[0]!.length > COLUMNS_IN_VIEW ? ROOM_FOR_A_DATE : undefined;
  return first[0]!.map((_, column) => {
    const widest = Math.max(...first.map((cells) => widthOfText(cells[column] ?? "")));
    const { width, minWidth = least } = WIDTHS.find(({ longest }) => widest <= longest)!;
    return { width, ...(minWidth && { minWidth }) };
  });
}
