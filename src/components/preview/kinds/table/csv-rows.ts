import type { TextWindow, WindowedTextReader } from "../reading/windowed-reader.ts";
import { WIDE } from "../workbook/columns.ts";

/** A row that is longer is cut, or one quote without an end would make the whole file a single cell. */
const CSV_MAX_ROW_CHARS = 1024 * 1024;

export type CsvRowReader = ReturnType<typeof createCsvRowReader>;

/** Reads rows out of a text that is still growing. */
export function createCsvRowReader(initial: string, delimiter: string, initiallyComplete = true) {
  const separator = delimiter[0] ?? ",";
  const fieldEnd = new RegExp(`[\\n\\r${separator.replace(/[\\\]^-]/, "\\$&")}]`, "g");
  let text = initial;
  let at = initial.startsWith("\uFEFF") ? 1 : 0;
  let dropped = 0;
  let complete = initiallyComplete;
  let starved = false;
  let force = false;

  function quotedPart(): string {
    let value = "";
    at++;
    for (;;) {
      const quote = text.indexOf('"', at);
      if (quote < 0) {
        value += text.slice(at);
        at = text.length;
        return value;
      }
      value += text.slice(at, quote);
      at = quote + 1;
      if (text[at] !== '"') return value;
      value += '"';
      at++;
    }
  }

  function row(): { cells: string[]; isTerminated: boolean } {
    const cells: string[] = [];
    for (;;) {
      let value = text[at] === '"' ? quotedPart() : "";
      fieldEnd.lastIndex = at;
      const end = fieldEnd.exec(text)?.index ?? text.length;
      value += text.slice(at, end);
      cells.push(value);
      at = end + 1;
      if (end === text.length) {
        at = end;
        return { cells, isTerminated: false };
      }
      if (text[end] === separator) continue;
      if (text[end] === "\r" && text[at] === "\n") at++;
      return { cells, isTerminated: true };
    }
  }

  return {
    /** Fewer rows than asked for mean that the text has ended, or that it has to grow first. */
    read(maxRows: number): string[][] {
      const rows: string[][] = [];
      starved = false;
      while (rows.length < maxRows && at < text.length) {
        const start = at;
        const { cells, isTerminated } = row();
        if (!isTerminated && !complete && !force) {
          at = start;
          starved = true;
          break;
        }
        force = false;
        if (cells.some(Boolean)) rows.push(cells);
      }
      if (at >= text.length && !complete) starved = true;
      return rows;
    },
    append(more: string, nowComplete: boolean): void {
      dropped += at;
      text = text.slice(at) + more;
      at = 0;
      complete = nowComplete;
      starved = false;
    },
    /** Takes the next row as it is, even if it goes on in what hasn't been read. */
    flush: () => void (force = true),
    get done() {
      return complete && at >= text.length;
    },
    get starved() {
      return starved;
    },
    get offset() {
      return dropped + at;
    },
    get pending() {
      return text.length - at;
    },
  };
}

export type CsvReadSession = {
  rows: CsvRowReader;
  file: WindowedTextReader;
  signal: AbortSignal;
  loadedBytes: number;
  truncated: boolean;
  /** Rows that were read before a window couldn't be had. They come with the next try. */
  waiting?: string[][];
};

/** The next rows of a file. Windows of it are read only while a row runs past what is there. */
export async function readCsvRows(session: CsvReadSession, count: number): Promise<string[][]> {
  const { rows, file, signal } = session;
  const found = (session.waiting ??= []);
  for (;;) {
    found.push(...rows.read(count - found.length));
    if (found.length >= count || !rows.starved) return found.splice(0);
    if (rows.pending >= CSV_MAX_ROW_CHARS) {
      rows.flush();
      continue;
    }
    const window: TextWindow = await file.next(signal);
    session.loadedBytes = window.loadedBytes;
    session.truncated ||= window.truncated;
    rows.append(window.text, file.done);
  }
}

const CSV_MAX_COLUMNS = 200;
const SCAN_ROWS_FOR_WIDTH = 100;
const [CHAR_PX, CELL_PAD, COL_MIN_PX, COL_MAX_PX] = [7.5, 26, 56, 360];

export const cellText = (row: readonly string[], column: number): string => row[column] ?? "";

const longestLine = (text: string): number =>
  text.includes("\n") ? Math.max(...text.split("\n").map(({ length }) => length)) : text.length;

/** As many letters as take the same room, in which the widths of columns are counted. */
export const asLetters = (row: readonly string[]): string[] => row.map((text) => text.replace(WIDE, "$&$&"));

/** How wide each column is drawn, told by the first rows. Columns that only later rows have aren't drawn. */
export function computeColWidths(header: readonly string[], rows: readonly (readonly string[])[], from = 0): number[] {
  const sample = [header, ...rows.slice(0, SCAN_ROWS_FOR_WIDTH)];
  const columns = Math.min(CSV_MAX_COLUMNS, Math.max(...sample.map(({ length }) => length)));
  return Array.from({ length: Math.max(0, columns - from) }, (_, at) => {
    const longest = Math.max(...sample.map((row) => longestLine(cellText(row, from + at))));
    return Math.min(COL_MAX_PX, Math.max(COL_MIN_PX, Math.ceil(longest * CHAR_PX + CELL_PAD)));
  });
}

/** What separates the cells of a file: its name says so, or its first line. */
export function delimiterOf(filename: string, text: string): string {
  if (/\.tsv$/i.test(filename)) return "\t";
  const line =
    text
      .slice(0, 20_000)
      .replace(/"[^"]*"/g, "")
      .split(/[\r\n]/)
      .find(Boolean) ?? "";
  const counts = [",", ";", "\t", "|"].map((mark) => [mark, line.split(mark).length] as const);
  const [[best] = [","]] = counts.toSorted((a, b) => b[1] - a[1]);
  return best;
}
