import type { Nodes } from "mdast";
import { protectedRanges, type Range } from "./code-ranges.ts";

/**
 * Standard Markdown refuses bold, italic and struck words whose marks stand between punctuation and a letter, and
 * then pairs them with the wrong partner. Languages without blanks between words write them there all the time. An
 * invisible character inside the marks lets the parser see the right pair.
 */
const JOINER = "\u2060";
type EmphasisRange = Range & { marker: string };
type Run = Range & { key: string };
type Neighbour = (offset: number) => string;

const isSpace = (char: string) => char === "" || /^\s/.test(char);
const isWord = (char: string) => /^[\p{L}\p{N}_]/u.test(char);
const isPunctuation = (char: string) => /^[\p{P}\p{S}]/u.test(char);
const isForeign = (char: string) => char !== "" && char.codePointAt(0)! > 127;
const isAsciiWord = (char: string) => /^[A-Za-z\d]/.test(char);

const charAt = (text: string, offset: number): string => {
  const code = text.codePointAt(offset);
  return code === undefined ? "" : String.fromCodePoint(code);
};
const charBeforeOffset = (text: string, offset: number): string => {
  const isPair = /[\uDC00-\uDFFF]/.test(text[offset - 1] ?? "") && /[\uD800-\uDBFF]/.test(text[offset - 2] ?? "");
  return text.slice(Math.max(0, offset - (isPair ? 2 : 1)), offset);
};

/** No marked words begin with the end of others: such a mark closes another pair. */
const endsWords = (char: string) => /^[，。、；：！？,;\p{Pe}\p{Pf}]/u.test(char);

/** Whether the standard refuses a mark with punctuation inside and a letter outside. */
const isBlocked = (inside: string, outside: string) =>
  isPunctuation(inside) && isWord(outside) && (isForeign(inside) || isForeign(outside));

/** Whether the standard itself pairs the two. */
const isStandardPair = (open: Run, close: Run, prevOf: Neighbour, nextOf: Neighbour): boolean => {
  const flanks = (inside: string, outside: string) =>
    !isSpace(inside) && (!isPunctuation(inside) || isSpace(outside) || isPunctuation(outside));
  return flanks(nextOf(open.end), prevOf(open.start)) && flanks(prevOf(close.start), nextOf(close.end));
};

export function acceptPair(open: Run, close: Run, prevOf: Neighbour, nextOf: Neighbour): boolean {
  if (open.end >= close.start) return false;
  const [before, first, last, after] = [prevOf(open.start), nextOf(open.end), prevOf(close.start), nextOf(close.end)];
  if (isSpace(first) || isSpace(last)) return false;
  if (endsWords(first) && open.end + 1 < close.start) return false;
  if (!isBlocked(last, after) && !isBlocked(first, before)) return false;
  return open.key.length > 1 || (isForeign(first) && isForeign(last) && !isAsciiWord(before) && !isAsciiWord(after));
}

/** Marks, and what no pair spans: the end of a line, and a dollar sign unless the words are an amount of money. */
const TOKENS = /(?<=\*\*|~~)\\?\$\d[\w.,%+/~\p{Script=Han}-]{0,20}?(?=\*\*|~~)|\*+|_+|~+|[\n$]/gu;

/** The pairs outside of code that the parser would refuse. */
export function findCjkEmphasisRanges(text: string): EmphasisRange[] {
  const code = protectedRanges(text);
  let inCode = 0;
  const ranges: EmphasisRange[] = [];
  const prevOf = (offset: number) => charBeforeOffset(text, offset);
  const nextOf = (offset: number) => charAt(text, offset);
  const openers = new Map<string, Run>();
  for (const { 0: key, index: start } of text.matchAll(TOKENS)) {
    while ((code[inCode]?.end ?? Infinity) <= start) inCode++;
    if ((code[inCode]?.start ?? Infinity) <= start) continue;
    if (key === "\n" || key === "$") {
      openers.clear();
      continue;
    }
    if (!/^[*_~]/.test(key)) continue;
    const run = { start, end: start + key.length, key };
    const [prev, next] = [prevOf(run.start), nextOf(run.end)];
    if (key.length > 2 || key === "~" || (isSpace(prev) && isSpace(next))) continue;
    if (key[0] === "_" && isWord(prev) && isWord(next)) continue;
    const open = openers.get(key);
    if (open && isStandardPair(open, run, prevOf, nextOf)) {
      for (const [other, { start }] of openers) if (start >= open.start) openers.delete(other);
    } else if (open && acceptPair(open, run, prevOf, nextOf)) {
      ranges.push({ start: open.start, end: run.end, marker: key });
      openers.clear();
    } else openers.set(key, run);
  }
  return ranges;
}

/** Shows the parser every pair that the standard refuses. */
export function markCjkEmphasis(source: string): string {
  if (!/[*_~]/.test(source) || !/[^\0-\x7f]/.test(source)) return source;
  let result = "";
  let from = 0;
  for (const { start, end, marker } of findCjkEmphasisRanges(source)) {
    // Underscores can't close before a letter, so the pair becomes one of asterisks.
    const marks = marker.replaceAll("_", "*");
    const inner = source.slice(start + marks.length, end - marks.length);
    result += source.slice(from, start) + marks + JOINER + inner + JOINER + marks;
    from = end;
  }
  return from ? result + source.slice(from) : source;
}

/** Takes the joiners out again, also from what the marks happened to stand in. */
export function walk(node: Nodes): void {
  const waiting: Nodes[] = [node];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if ("children" in next) waiting.push(...next.children);
    for (const field of ["value", "url", "title", "alt"] as const) {
      const text = (next as Partial<Record<typeof field, string>>)[field];
      if (text?.includes(JOINER)) Object.assign(next, { [field]: text.replaceAll(JOINER, "") });
    }
  }
}

/** The plugin for the Markdown syntax tree of a text that went through `markCjkEmphasis`. */
export const cjkEmphasisPlugin = () => walk;
