/** The words around a match. Only the two marks mean anything; everything else is shown as it stands. */
export function SearchSnippet({ text }: { text: string }) {
  const [before = "", ...marked] = text.split("<mark>");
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
