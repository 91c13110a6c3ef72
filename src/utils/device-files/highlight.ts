/** A piece of a text, in which a search has found its words or not. */
export type HighlightSegment = { text: string; highlighted: boolean };

const stripStrayMarks = (text: string): string => text.replaceAll(/<\/?mark>/gi, "");
const [OPENING, CLOSING] = ["<mark>", "</mark>"];

/** The device marks what it has found in a text. */
export function splitByMarkup(input: string): HighlightSegment[] {
  const small = input.toLowerCase();
  const segments: HighlightSegment[] = [];
  const add = (from: number, to: number, highlighted: boolean) => {
    const text = stripStrayMarks(input.slice(from, to));
    if (text) segments.push({ text, highlighted });
  };
  for (let cursor = 0; cursor < input.length;) {
    const opening = small.indexOf(OPENING, cursor);
    add(cursor, opening < 0 ? input.length : opening, false);
    if (opening < 0) break;
    const start = opening + OPENING.length;
    const closing = small.indexOf(CLOSING, start);
    add(start, closing < 0 ? input.length : closing, true);
    cursor = closing < 0 ? input.length : closing + CLOSING.length;
  }
  return segments;
}

/** Finds the words in a name, as they stand there. */
export function splitTextByKeyword(text: string, keyword: string): HighlightSegment[] {
  const [small, wanted] = [text.toLowerCase(), keyword.trim().toLowerCase()];
  // Some letters have more or fewer of them when they are small, and no place would fit then.
  if (!text || !wanted || small.length !== text.length) return text ? [{ text, highlighted: false }] : [];
  const segments: HighlightSegment[] = [];
  let cursor = 0;
  for (let hit = small.indexOf(wanted); hit >= 0; hit = small.indexOf(wanted, cursor)) {
    if (hit > cursor) segments.push({ text: text.slice(cursor, hit), highlighted: false });
    cursor = hit + wanted.length;
    segments.push({ text: text.slice(hit, cursor), highlighted: true });
  }
  if (cursor < text.length) segments.push({ text: text.slice(cursor), highlighted: false });
  return segments;
}

export function parseSnippetSegments(snippet: string | undefined, keyword: string): HighlightSegment[] {
  if (!snippet) return [];
  return snippet.toLowerCase().includes(OPENING) ? splitByMarkup(snippet) : splitTextByKeyword(snippet, keyword);
}
