import { isServiceKey, type KeyShape } from "#shared/known-secrets.ts";
import { atKeyStart, foldEnd, isHex, isKeyAt, keyRun, KeyRuns, MOST_MATCH } from "./keys.ts";
import { nothing, type Range, type Rule } from "./rule.ts";

/** The parts of a range that aren't line breaks: those stay, or a session's lines couldn't be read any more. */
function withoutFolds(text: string, start: number, end: number): Range[] {
  const spans: Range[] = [];
  let from = start;
  for (let at = start; at < end;) {
    const next = isKeyAt(text, at) ? at : foldEnd(text, at);
    if (next === at) {
      at++;
      continue;
    }
    if (at > from) spans.push([from, at]);
    from = at = next;
  }
  if (end > from) spans.push([from, end]);
  return spans;
}

/**
 * Keys that say by their beginning whose they are. That beginning stays. Those that end in a sign are looked for by that,
 * all in one go: letters are too many to look at.
 */
export function providerKeys(kinds: Readonly<Record<string, KeyShape>>): Rule {
  const written = (text: string) => text.replaceAll(/[.+/]/g, "\\$&");
  // "tskey-" also ends like "key-".
  const all = Object.keys(kinds).toSorted((a, b) => b.length - a.length);
  const [named = [], signed = []] = [true, false].map((isNamed) =>
    all.filter((beginning) => /[A-Za-z\d]$/.test(beginning) === isNamed),
  );
  const bySign = Object.entries(Object.groupBy(signed, (beginning) => beginning.at(-1) ?? ""));
  const patterns = bySign.map(
    ([sign, same = []]) => `(?<=${same.map((one) => written(one.slice(0, -1))).join("|")})${written(sign)}`,
  );
  return {
    pattern: new RegExp([...patterns, ...named].join("|"), "g"),
    find: (match, text) => {
      const begin = match.index + match[0].length;
      const beginning = all.find((one) => text.startsWith(one, begin - one.length)) ?? "";
      const shape = kinds[beginning];
      if (!shape) return nothing;
      const { least, whole = least, most = 512 } = shape;
      if (!isKeyAt(text, begin) && foldEnd(text, begin) === begin) return nothing;
      if (!atKeyStart(text, begin - beginning.length)) return nothing;
      const run = keyRun(text, begin, Math.min(text.length, begin + MOST_MATCH), most, whole);
      const spans = withoutFolds(text, begin, run.end);
      return isServiceKey(shape, spans.map(([from, end]) => text.slice(from, end)).join("")) ? { spans } : nothing;
    },
  };
}

const LONGEST_HEADER = 2048;
const LONGEST_PAYLOAD = 16_384;
const LONGEST_SIGNATURE = 1024;
const LEAST = 8;

/** A "." between two parts of a token, with line breaks on both sides of it; nothing when there is none. */
function dotEnd(text: string, at: number): number | undefined {
  const dot = foldEnd(text, at);
  return text[dot] === "." ? foldEnd(text, dot + 1) : undefined;
}

/** The end of "eyJ", which may be broken, too. */
function openingEnd(text: string, at: number): number | undefined {
  let next = at;
  for (const letter of "eyJ") {
    if (next > at) next = foldEnd(text, next);
    if (text[next] !== letter) return undefined;
    next++;
  }
  return next;
}

/** Signed tokens of three parts, of which the first two are written objects. */
export function jwt(): Rule {
  const runs = new KeyRuns();
  return {
    pattern: /e(?:\r?\n|(?:\\{1,16}r)?\\{1,16}n)?y(?:\r?\n|(?:\\{1,16}r)?\\{1,16}n)?J/g,
    hint: "J",
    find: (match, text) => {
      const begin = match.index + match[0].length;
      const end = Math.min(text.length, match.index + MOST_MATCH);
      const header = runs.from(text, begin);
      const first = dotEnd(text, header.end);
      // Nor does any later place in the same letters begin one.
      if (first === undefined) return { spans: [], resume: header.end };
      const opening = openingEnd(text, first);
      if (header.count < LEAST || header.count > LONGEST_HEADER || opening === undefined) return nothing;
      const payload = runs.from(text, opening);
      const second = dotEnd(text, payload.end);
      if (payload.count < LEAST || payload.count > LONGEST_PAYLOAD || second === undefined) return nothing;
      const signature = keyRun(text, second, end, LONGEST_SIGNATURE, LEAST);
      if (signature.count < LEAST) return nothing;
      return { spans: withoutFolds(text, begin, signature.end) };
    },
  };
}

const END_ARMOUR = /-----END [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/y;
const LONGEST_BODY = 24 * 1024;
const BASE64 = /[A-Za-z0-9+/=]/;
/**
 * Letters of the key, its header lines, line breaks, and what a session puts around them: quotes, the signs of a quoted
 * or commented line, and the arrow that agents set between a line's number and its text.
 */
const BODY = /^(?:[A-Za-z0-9+/=\s:,.\-\\"'>|#]|\xe2\x86\x92)+$/;

/** Only the key's own letters are masked, so that every line can still be read, however deeply it is nested. */
function bodySpans(text: string, start: number, end: number): Range[] {
  const spans: Range[] = [];
  let from = -1;
  for (let at = start; at <= end; at++) {
    const isLetter = at < end && BASE64.test(text[at]!);
    if (isLetter && from < 0) from = at;
    if (!isLetter && from >= 0) {
      spans.push([from, at]);
      from = -1;
    }
    if (at < end && text[at] === "\\") {
      // The escape with its letter stays whole.
      while (text[at + 1] === "\\") at++;
      at++;
      if (text[at] === "u" && isHex(text, at + 1, at + 5)) at += 4;
    }
  }
  return spans;
}

/** Private keys in their armour. */
export function pemPrivateKey(): Rule {
  return {
    pattern: /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g,
    hint: "PRIVATE KEY",
    find: (match, text) => {
      const start = match.index + match[0].length;
      // Whatever armour comes next has to be the end of this one.
      const next = text.indexOf("-----", start);
      END_ARMOUR.lastIndex = next;
      const end = next < 0 || next - start > LONGEST_BODY ? undefined : END_ARMOUR.exec(text)?.index;
      if (end === undefined || end === start || !BODY.test(text.slice(start, end))) return nothing;
      return { spans: bodySpans(text, start, end) };
    },
  };
}
