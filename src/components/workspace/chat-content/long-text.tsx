import { memo, useMemo } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { textPieces } from "#src/utils/chat-text/text-pieces.ts";

/** The browser lays out shorter texts at once without anybody noticing. A block that streams is never longer. */
const LONG = 24_000;
export const isLongText = (text: string): boolean => text.length > LONG;
const CHARS_IN_LINE = 84;
/** Nobody scrolls further to the side. */
const LONGEST_CODE_LINE = /.{2000}/;

/** How many lines a text takes, roughly. */
export const countLines = (text: string, charsInLine = CHARS_IN_LINE): number =>
  text
    .replace(/\n$/, "")
    .split("\n")
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / charsInLine)), 0);

type LongTextProps = {
  text: string;
  /** Its lines go on to the right. */
  isCode?: boolean;
};

/**
 * A text of any length. Of a long one the browser lays out only what is near the view, and yet finds, selects and copies
 * all of it. Stands where line breaks are kept.
 */
export function LongText({ text, isCode = false }: LongTextProps) {
  const pieces = useMemo(() => (isLongText(text) ? textPieces(text) : []), [text]);
  if (!pieces.length) return text;
  return (
    <span className={isCode ? "whitespace-pre-wrap" : undefined}>
      {pieces.map((piece, at) => (
        <Piece key={at} text={piece} isCode={isCode} />
      ))}
    </span>
  );
}

// Boxes within a line, unlike those below each other, add no line breaks to what is copied.
const Piece = memo(({ text, isCode = false }: LongTextProps) => {
  const goesOn = isCode && !LONGEST_CODE_LINE.test(text);
  const lines = countLines(text, goesOn ? Infinity : CHARS_IN_LINE);
  return (
    <span
      className={cn(
        "inline-block align-top [unicode-bidi:plaintext] [content-visibility:auto]",
        goesOn ? "min-w-full whitespace-pre" : "w-full wrap-anywhere",
      )}
      style={{ containIntrinsicSize: goesOn ? `auto 0 auto ${lines}lh` : `40rem auto ${lines}lh` }}
    >
      {text}
    </span>
  );
});
