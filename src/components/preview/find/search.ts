import { MAX_FIND_CHARACTERS, type NormalizedText, normalize } from "./normalize.ts";

const MOST_MATCHES = 10_000;

export type FindStatus = "loading" | "ready" | "limit" | "error" | "changed" | "unsupported";

/** Where in a text a page of the original document begins. */
export type PageStart = { offset: number; page: number | undefined };

/** The text of a document, as the view that shows it tells it. */
export type FindSource = {
  status: FindStatus;
  /** One text, or one for each page. */
  sections: readonly string[];
  pageStarts?: readonly PageStart[];
  sourceVersion?: string | undefined;
};

/** A place in the original text of a section. */
export type FindMatch = { section: number; start: number; end: number };

export type FindIndex = { sections: NormalizedText[]; limited: boolean };

export function indexFindText(sections: readonly string[]): FindIndex {
  const indexed: NormalizedText[] = [];
  let length = 0;
  for (const text of sections) {
    length += text.length;
    if (length > MAX_FIND_CHARACTERS) return { sections: indexed, limited: true };
    indexed.push(normalize(text));
  }
  return { sections: indexed, limited: false };
}

/** Finds the query as it stands, never as a pattern. */
export function searchFindIndex(
  { sections, limited }: FindIndex,
  query: string,
): { matches: FindMatch[]; limited: boolean } {
  const matches: FindMatch[] = [];
  const wanted = query.trim() && normalize(query.trim(), false).value;
  if (!wanted) return { matches, limited };
  for (const [section, { value, starts, ends }] of sections.entries()) {
    for (let at = value.indexOf(wanted); at >= 0; at = value.indexOf(wanted, at + wanted.length)) {
      if (matches.length === MOST_MATCHES) return { matches, limited: true };
      matches.push({ section, start: starts[at] ?? 0, end: ends[at + wanted.length - 1] ?? 0 });
    }
  }
  return { matches, limited };
}

export const nextMatchIndex = (current: number, count: number, direction: 1 | -1): number =>
  count === 0 ? 0 : (current + direction + count) % count;

export const isSameMatch = (one: FindMatch | undefined, other: FindMatch | undefined): boolean =>
  one?.section === other?.section && one?.start === other?.start && one?.end === other?.end;
