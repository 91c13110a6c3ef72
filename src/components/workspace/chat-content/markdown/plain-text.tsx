import { LongText } from "../long-text.tsx";

type PlainTextProps = {
  text: string;
  isStreaming?: boolean;
  /** Something better takes its place at once. It stays out of sight for that moment, or its marks would flash. */
  isPassing?: boolean;
};

/** Text as it was written. */
export const PlainText = ({ text, isStreaming = false, isPassing = false }: PlainTextProps) => (
  <p
    className={isPassing ? "markdown-plain markdown-unread" : "markdown-plain"}
    data-streaming-plain-text={isStreaming || undefined}
  >
    <LongText text={text} />
  </p>
);
