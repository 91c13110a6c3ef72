const MOST = 200;

/** The beginning of a quoted passage, line by line, without the marks that only change how it looks. */
export const quotedLines = (text: string): string =>
  text
    .slice(0, 4 * MOST)
    .replace(/^ {0,3}(?:`{3,}|~{3,}).*\n?/gm, "")
    .replace(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, "$1")
    .replace(/(\*\*|__|~~|`+)(?=\S)([^\n]*?\S)\1/g, "$2")
    .replace(/(?<![\w*])\*(?=[^\s*])([^*\n]*[^\s*])\*(?![\w*])/g, "$1");

/** A quoted passage in one line of plain words. */
export const quotePreview = (text: string): string =>
  quotedLines(text)
    .replace(/^[ |:-]*\|[ |:-]*$/gm, "")
    .replace(
      /^ *\|(.*)\| *$/gm,
      (_row, cells: string) =>
        `${cells
          .split("|")
          .map((cell) => cell.trim())
          .join(", ")};`,
    )
    .replace(/^\s*(?:#{1,6}|>+|[-*+]|\d+[.)])\s+(?:\[[ x]\]\s+)?/gim, "")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, MOST);
