import { stripMarkdownPreview } from "#src/utils/chat/converters/markdown-preview.ts";

const OF_TASK = /cron-summary|"(?:job_id|schedule|prompt|scheduled_at|next_run_at)":/;

/** Of the data of a scheduled task only the words are for reading. What the device cuts out may begin within them. */
const withoutData = (text: string): string =>
  OF_TASK.test(text)
    ? text
        .replaceAll(/(?<!`)`*cron-summary|(?<!\w)\w*(?:_id|_at|zone|schedule)":\s*(?:"[^"]*"?|null)/g, "")
        // The last field is often cut off within its name.
        .replace(/,\s*"\w*$/, "")
        .replaceAll(/(?<!\w)\w+":\s*|[{}"`]/g, " ")
        .replaceAll(/(?<!\s)\s*(?:,\s*)+/g, ", ")
        .replaceAll(/\s+/g, " ")
        .replaceAll(/^[\s,]+|[\s,]+$/g, "")
    : text;

/** What only the app reads, and the borders of code. Both may be cut off. */
const FOR_THE_APP = /```morvane-card[^`]*|```+[\w-]*/g;
/** Two characters hold the places of the marks while those of Markdown go. */
const [OPENING, CLOSING] = ["\uE002", "\uE003"];

/** The cells of a row, without the dashes that stand below the heads. */
const rowOf = (_row: string, cells: string): string => {
  const filled = cells.split("|").map((cell) => cell.trim());
  return filled.filter((cell) => !/^:?-*:?$/.test(cell)).join(", ");
};

const wordsOf = (text: string): string =>
  stripMarkdownPreview(
    withoutData(text)
      .replaceAll(FOR_THE_APP, " ")
      .replaceAll(/^[ …]*\|(.*)$/gm, rowOf)
      .replaceAll("<mark>", OPENING)
      .replaceAll("</mark>", CLOSING),
    { dangling: true },
  );

/** The words around a match, without the marks of Markdown. Tags are shown as they stand. */
export function SearchSnippet({ text }: { text: string }) {
  const [before = "", ...marked] = wordsOf(text).split(OPENING);
  return (
    <>
      {before.replaceAll(CLOSING, "")}
      {marked.map((part, index) => {
        const [hit = "", ...after] = part.split(CLOSING);
        return (
          <span key={index}>
            <mark className="rounded-[3px] bg-brand-soft text-primary">{hit}</mark>
            {after.join("")}
          </span>
        );
      })}
    </>
  );
}
