const OF_TASK = /cron-summary|"(?:job_id|schedule|prompt|scheduled_at|next_run_at)":/;

/** Of the data of a scheduled task only the words are for reading. What the device cuts out may begin within them. */
const withoutData = (text: string): string =>
  OF_TASK.test(text)
    ? text
        .replaceAll(/(?<!`)`*cron-summary|(?<!\w)\w*(?:_id|_at|zone)":\s*(?:"[^"]*"?|null)/g, "")
        // The last field is often cut off within its name.
        .replace(/,\s*"\w*$/, "")
        .replaceAll(/(?<!\w)\w+":\s*|[{}"`]/g, " ")
        .replaceAll(/(?<!\s)\s*(?:,\s*)+/g, ", ")
        .replaceAll(/\s+/g, " ")
        .replaceAll(/^[\s,]+|[\s,]+$/g, "")
    : text;

/** The words around a match. Only the two marks mean anything; everything else is shown as it stands. */
export function SearchSnippet({ text }: { text: string }) {
  const [before = "", ...marked] = withoutData(text).split("<mark>");
  return (
    <>
      {before.replaceAll("</mark>", "")}
      {marked.map((part, index) => {
        const [hit = "", ...after] = part.split("</mark>");
        return (
          // oxlint-disable-next-line react/no-array-index-key -- the parts of a text never move
          <span key={index}>
            <mark className="rounded-[3px] bg-brand-soft text-primary">{hit}</mark>
            {after.join("")}
          </span>
        );
      })}
    </>
  );
}
