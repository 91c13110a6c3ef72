import type { RootContent } from "hast";

/**
 * Colours code piece by piece, so that a growing block costs the same at its end as at its beginning. A piece ends at
 * an empty line before an unindented one, unless a comment or text goes on there.
 */
export type CodePiece = { text: string; nodes: RootContent[] | undefined };
export type Highlight = (language: string, code: string) => RootContent[] | undefined;

const MIN_PIECE = 1500;
const PIECE_END = /\n[ \t]*\n(?=[^\s)\]}])/g;

/** Some languages take a minute for a long text that isn't code at all. */
const PATIENCE_MS = 200;
/** No text of this length takes long, unless the computer is busy with something else. */
const HARMLESS = 3000;

const isOpenAtEnd = (nodes: RootContent[]): boolean => {
  const last = nodes.at(-1);
  return last !== undefined && last.type !== "text";
};

export function growingHighlight(highlight: Highlight | undefined, language: string): (code: string) => CodePiece[] {
  let known = "";
  let finished: CodePiece[] = [];
  let end = 0;
  /** The earliest place for the next cut. */
  let earliest = MIN_PIECE;
  /** Of the piece that is still open, so much was coloured quickly. */
  let quick = HARMLESS;
  let isSlow = false;
  const colour = (text: string): RootContent[] | undefined => {
    for (; !isSlow; quick *= 2) {
      const part = text.slice(0, quick * 2);
      const begun = performance.now();
      const nodes = highlight?.(language, part);
      isSlow = part.length > HARMLESS && performance.now() - begun > PATIENCE_MS;
      if (text.length <= quick * 2) return nodes;
    }
    return undefined;
  };
  return (code) => {
    if (!highlight) return [{ text: code, nodes: undefined }];
    if (!code.startsWith(known)) {
      finished = [];
      end = 0;
      earliest = MIN_PIECE;
      quick = HARMLESS;
      isSlow = false;
    }
    known = code;
    const cut = new RegExp(PIECE_END);
    for (cut.lastIndex = earliest; cut.exec(code); cut.lastIndex = earliest) {
      const text = code.slice(end, cut.lastIndex);
      const nodes = colour(text);
      if (!nodes) break;
      if (isOpenAtEnd(nodes)) {
        // A long comment would be read anew at each of its empty lines.
        earliest = end + text.length * 2;
        continue;
      }
      finished = [...finished, { text, nodes }];
      end = cut.lastIndex;
      earliest = end + MIN_PIECE;
      quick = HARMLESS;
    }
    const rest = code.slice(end);
    return rest ? [...finished, { text: rest, nodes: colour(rest) }] : finished;
  };
}
