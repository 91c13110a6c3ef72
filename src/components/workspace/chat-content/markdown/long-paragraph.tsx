import type { ElementContent, Root } from "hast";
import { type ReactNode, useMemo } from "react";
import { textPieces } from "#src/utils/chat-text/text-pieces.ts";
import { countLines } from "../long-text.tsx";
import { type Piece, useDrawing } from "./drawing.tsx";
import { NearView } from "./near-view.tsx";

/** The text of a paragraph without the paragraph. */
export const runningText = ({ children: [paragraph] }: Root): ElementContent[] =>
  paragraph?.type === "element" ? paragraph.children : [];

const Running = (piece: Piece): ReactNode => useDrawing(piece, { isInline: true, pick: runningText });

const MARKS = ["`", "**", "~~", "$"];
/** What begins further ahead of the end is no link and no emphasis. */
const REACH = 1000;

/** Where something begins that doesn't end before the end of the text, such as a link. */
function startOfOpen(text: string): number {
  const bracket = text.lastIndexOf("[");
  const starts = MARKS.filter((mark) => text.split(mark).length % 2 === 0).map((mark) => text.lastIndexOf(mark));
  if (/^\[[^\]]*(?:\](?:\([^)]*)?)?$/.test(text.slice(bracket))) starts.push(bracket);
  return Math.min(text.length, ...starts.filter((start) => start > text.length - REACH));
}

/** So many can't hold more marks than are parsed, unless they hold little else. */
const PIECE_CHARS = 3000;

/** A paragraph as long as a book. It is drawn in pieces, as one reads it. */
export function LongParagraph(piece: Piece) {
  const { text } = piece;
  const pieces = useMemo(() => textPieces(text, { longest: PIECE_CHARS, wholeLength: startOfOpen }), [text]);
  return (
    <div className="long-paragraph">
      {pieces.map((part, at) => (
        <NearView key={at} text={part} height={`${countLines(part)}lh`}>
          {() => <Running {...piece} text={part} />}
        </NearView>
      ))}
    </div>
  );
}
