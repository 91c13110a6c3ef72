/** What belongs to the character before it. */
const GOES_ON = /^[\p{M}\p{Emoji_Modifier}\u200d\udc00-\udfff]/u;

type Manner = {
  /** In characters. All pieces but the last are at least half as long, if `wholeLength` lets them. */
  longest?: number;
  /** How much of a piece can stand by itself. */
  wholeLength?: (piece: string) => number;
};

/**
 * Cuts a text into pieces that a browser lays out in no time: behind a line where it can, else behind a word. Together
 * they are the text, and all but the last stay the same while it grows.
 */
export function textPieces(text: string, { longest = 8000, wholeLength }: Manner = {}): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > longest) {
    const piece = text.slice(start, start + borderIn(text.slice(start, start + longest + 2), longest));
    const end = start + (wholeLength?.(piece) || piece.length);
    pieces.push(text.slice(start, end));
    start = end;
  }
  return [...pieces, text.slice(start)];
}

function borderIn(text: string, longest: number): number {
  for (const border of ["\n", " "]) {
    const end = text.lastIndexOf(border, longest - 1) + 1;
    if (end > longest / 2) return end;
  }
  let end = longest;
  while (end > longest / 2 && (GOES_ON.test(text.slice(end)) || text[end - 1] === "\u200d")) end--;
  return end;
}
