type Painted = { highlights: HighlightRegistry | undefined; makeHighlight: typeof Highlight | undefined };

/** A frame has highlights of its own. */
function painting(view: Window & typeof globalThis): Painted {
  return { highlights: view.CSS?.highlights, makeHighlight: view.Highlight };
}

export const canPaintRanges = (): boolean => painting(globalThis.window).highlights !== undefined;

const isSameRange = (one: Range, other: Range): boolean =>
  one.startContainer === other.startContainer &&
  one.startOffset === other.startOffset &&
  one.endContainer === other.endContainer &&
  one.endOffset === other.endOffset;

/** Marks text without touching it. The result takes the marks away, unless others have taken their place. */
export function paintFindRanges(
  name: string,
  ranges: readonly Range[],
  active: Range | undefined,
  view: Window & typeof globalThis = globalThis.window,
): () => void {
  const { highlights, makeHighlight: Marks } = painting(view);
  if (!highlights || !Marks) return () => {};
  // Painted as one of all, too, the active one would have the colours of both.
  const others = ranges.filter((range) => !active || !isSameRange(range, active));
  const painted = [
    [name, new Marks(...others)],
    [`${name}-active`, new Marks(...(active ? [active] : []))],
  ] as const;
  for (const [named, marks] of painted) highlights.set(named, marks);
  return () => {
    for (const [named, marks] of painted) if (highlights.get(named) === marks) highlights.delete(named);
  };
}

/** The colours of the system's own search. The name is one of ours, never a file's. */
export const highlightRules = (name: string): string =>
  `::highlight(${name}){background-color:Highlight;color:HighlightText}` +
  `::highlight(${name}-active){background-color:Mark;color:MarkText;text-decoration:underline}` +
  // Text that lies unseen over its picture stays so: in its own font it would be another one.
  `.textLayer ::highlight(${name}){background-color:color-mix(in srgb,Highlight,transparent 60%);color:transparent}` +
  `.textLayer ::highlight(${name}-active){background-color:color-mix(in srgb,Mark,transparent 45%);color:transparent}`;

export const FindHighlightStyle = ({ name }: { name: string }) => <style>{highlightRules(name)}</style>;

/** A name for the marks of one view, made from React's id for it. */
export const highlightName = (id: string): string => `preview-find-${id.replace(/[^A-Za-z0-9-]/g, "")}`;
