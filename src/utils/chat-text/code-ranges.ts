/** Where a reply holds code, which every repair of its text leaves alone. Offsets count as the parser's do. */
export type Range = { start: number; end: number };
/** `end` is the line feed or the end of the text, `next` the first offset after it. */
export type Line = { start: number; end: number; next: number; text: string };

export const OPENING_FENCE = /^ {0,3}(`{3,}(?!`)(?!.*`)|~{3,})/;
const CLOSING_FENCE = /^ {0,3}(`{3,}|~{3,})[ \t]*\r?$/;

export function lineRanges(source: string): Line[] {
  const lines: Line[] = [];
  for (let start = 0; start < source.length;) {
    const feed = source.indexOf("\n", start);
    const end = feed < 0 ? source.length : feed;
    const next = feed < 0 ? end : end + 1;
    lines.push({ start, end, next, text: source.slice(start, end) });
    start = next;
  }
  return lines;
}

/** Each range covers its fence lines. A fence that nothing closes holds the rest of the text. */
export function fencedCodeRanges(source: string): Range[] {
  if (!source.includes("```") && !source.includes("~~~")) return [];
  const ranges: Range[] = [];
  let open: { char: string; length: number; start: number } | undefined;
  for (const line of lineRanges(source)) {
    const [, run] = (open ? CLOSING_FENCE : OPENING_FENCE).exec(line.text) ?? [];
    if (!run) continue;
    if (!open) open = { char: run[0]!, length: run.length, start: line.start };
    else if (run[0] === open.char && run.length >= open.length) {
      ranges.push({ start: open.start, end: line.next });
      open = undefined;
    }
  }
  if (open) ranges.push({ start: open.start, end: source.length });
  return ranges;
}

/** Inline code that is still open protects the rest of its segment: its closing marks may be on their way. */
export function scanInlineCodeSegment(source: string, start: number, end: number): Range[] {
  const ranges: Range[] = [];
  for (let at = source.indexOf("`", start); at >= 0 && at < end; at = source.indexOf("`", at)) {
    let inside = at + 1;
    while (inside < end && source[inside] === "`") inside++;
    const run = source.slice(at, inside);
    const closing = source.indexOf(run, inside);
    if (closing < 0 || closing >= end) return [...ranges, { start: at, end }];
    ranges.push({ start: at, end: closing + run.length });
    at = closing + run.length;
  }
  return ranges;
}

export function inlineCodeRanges(source: string, fenced: Range[]): Range[] {
  if (!source.includes("`")) return [];
  const starts = [0, ...fenced.map(({ end }) => end)];
  const ends = [...fenced.map(({ start }) => start), source.length];
  return starts.flatMap((start, gap) => scanInlineCodeSegment(source, start, ends[gap]!));
}

export function protectedRanges(source: string): Range[] {
  const fenced = fencedCodeRanges(source);
  return [...fenced, ...inlineCodeRanges(source, fenced)].sort((one, other) => one.start - other.start);
}

/** Changes what stands around the ranges. */
export function mapOutside(source: string, ranges: Range[], change: (text: string) => string): string {
  let result = "";
  let from = 0;
  for (const { start, end } of ranges) {
    if (start > from) result += change(source.slice(from, start));
    result += source.slice(Math.max(start, from), end);
    from = Math.max(from, end);
  }
  return from < source.length ? result + change(source.slice(from)) : result;
}

/** Changes everything but the code. */
export const mapOutsideCode = (source: string, change: (text: string) => string): string =>
  mapOutside(source, protectedRanges(source), change);

/** Changes everything but fenced blocks, also inline code. */
export const mapOutsideFences = (source: string, change: (text: string) => string): string =>
  mapOutside(source, fencedCodeRanges(source), change);
