import { cut } from "#shared/cut.ts";

const MOST = 200;

/** Without the marks that only change how it looks. */
const plainLines = (text: string): string =>
  cut(text, 4 * MOST)
    .replace(/^ {0,3}(?:`{3,}|~{3,}).*\n?/gm, "")
    .replace(/<br\s*\/?>/gi, " ")
    .replace(/<\/?(?:sub|sup|kbd)>/gi, "")
    .replace(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, "$1")
    .replace(/(\*\*|__|~~|`+)(?=\S)([^\n]*?\S)\1/g, "$2")
    .replace(/(?<![\w*])\*(?=[^\s*])([^*\n]*[^\s*])\*(?![\w*])/g, "$1");

/** A table as its cells, row by row. */
const withoutTable = (text: string, rowEnd: string): string =>
  text.replace(/^[ |:-]*\|[ |:-]*(?:\n|$)/gm, "").replace(
    /^ *\|(.*)\| *$/gm,
    (_row, cells: string) =>
      cells
        .split("|")
        .map((cell) => cell.trim())
        .filter(Boolean)
        .join(", ") + rowEnd,
  );

/** The beginning of a quoted passage, line by line. */
export const quotedLines = (text: string): string => withoutTable(plainLines(text), "");

/** A quoted passage in one line of plain words. */
export const quotePreview = (text: string): string =>
  cut(
    withoutTable(plainLines(text), ";")
      .replace(/^\s*(?:#{1,6}|>+|[-*+]|\d+[.)])\s+(?:\[[ x]\]\s+)?/gim, "")
      .replace(/\s+/g, " ")
      .trim(),
    MOST,
  );
