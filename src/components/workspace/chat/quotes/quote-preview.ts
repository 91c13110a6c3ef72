const MOST = 200;

/** A quoted passage in one line of plain words, without the marks of its formatting. */
export const quotePreview = (text: string): string =>
  text
    .slice(0, 4 * MOST)
    .replace(/^ {0,3}(?:`{3,}|~{3,}).*$/gm, "")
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
    .replace(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, "$1")
    .replace(/(\*\*|__|~~|`+)(?=\S)([^\n]*?\S)\1/g, "$2")
    .replace(/(?<![\w*])\*(?=[^\s*])([^*\n]*[^\s*])\*(?![\w*])/g, "$1")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, MOST);
