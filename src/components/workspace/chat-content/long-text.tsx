import { memo, type ReactNode, useMemo } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { textPieces } from "#src/utils/chat-text/text-pieces.ts";

/** The browser lays out shorter texts at once without anybody noticing. A block that streams is never longer. */
export const LONG = 24_000;
export const isLongText = (text: string): boolean => text.length > LONG;
const CHARS_IN_LINE = 84;
/** How many lines a text takes, roughly. */
export const countLines = (text: string): number =>
  text
    .replace(/\n$/, "")
    .split("\n")
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / CHARS_IN_LINE)), 0);

type LongTextProps = {
  text: string;
  /** Its lines go on to the right. */
  isCode?: boolean;
  /** Others stand before it that are laid out by themselves. */
  isPart?: boolean;
};

/**
 * A text of any length. Of a long one the browser lays out only what is near the view, and yet finds, selects and copies
 * all of it. Stands where line breaks are kept.
 */
export function LongText({ text, isCode = false, isPart = false }: LongTextProps) {
  const pieces = useMemo(() => (isPart || isLongText(text) ? textPieces(text) : []), [text, isPart]);
  if (!pieces.length) return text;
  return (
    <span className={isCode ? "whitespace-pre-wrap" : undefined}>
      {pieces.map((piece, at) => (
        <Piece key={at} text={piece} isCode={isCode} />
      ))}
    </span>
  );
}

const Piece = memo(({ text, isCode = false }: LongTextProps) => (
  <LinesInView text={text} isCode={isCode}>
    {text}
  </LinesInView>
));

/** Nobody scrolls further to the side. */
const LONGEST_CODE_LINE = 2000;

/** Some whole lines of a long text, which the browser lays out near the view only. */
export function LinesInView({ text, isCode = false, children }: LongTextProps & { children: ReactNode }) {
  const lines = text.split("\n");
  const goesOn = isCode && lines.every((line) => line.length < LONGEST_CODE_LINE);
  const height = goesOn ? lines.length - (text.endsWith("\n") ? 1 : 0) : countLines(text);
  return (
    <span
      className={cn(
        // A box within a line, unlike those below each other, adds no line break to what is copied.
        "inline-block align-top [unicode-bidi:plaintext] [content-visibility:auto]",
        goesOn ? "min-w-full whitespace-pre" : "w-full wrap-anywhere",
      )}
      style={{ containIntrinsicSize: `${goesOn ? "auto 0" : "40rem"} auto ${height}lh` }}
    >
      {children}
    </span>
  );
}
