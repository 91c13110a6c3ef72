import { atKeyStart, foldEnd, isKeyAt, keyRun, KeyRuns, MOST_MATCH } from "./keys.ts";

/** From here to there, the end not included. */
export type Range = [start: number, end: number];
export type Found = {
  spans: Range[];
  /** Nothing new can begin before this place. */
  resume?: number;
};
export type Rule = {
  /** Begins with a fixed word, and every repetition has an end: a hostile line mustn't hold anybody up. */
  pattern: RegExp;
  /** Texts without it are passed over. */
  hint?: string;
  find: (match: RegExpExecArray, text: string) => Found;
};

const nothing: Found = { spans: [] };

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

type KeyOptions = {
  /** The shortest and the longest key behind the known beginning. */
  least: number;
  most?: number;
  /** Without one it is an ordinary word. */
  needsDigit?: true;
};

/**
 * Keys that say by their beginning whose they are. That beginning stays. All kinds are looked for in one go, by the sign
 * at which their beginnings end: letters are too many to look at.
 */
export function providerKeys(kinds: Readonly<Record<string, KeyOptions>>): Rule {
  const written = (text: string) => text.replaceAll(/[.+]/g, "\\$&");
  const bySign = Object.entries(Object.groupBy(Object.keys(kinds), (beginning) => beginning.at(-1) ?? ""));
  const patterns = bySign.map(
    ([sign, all = []]) => `(?<=(${all.map((one) => written(one.slice(0, -1))).join("|")}))${written(sign)}`,
  );
  return {
    pattern: new RegExp(patterns.join("|"), "g"),
    find: (match, text) => {
      const [sign, ...groups] = match;
      const beginning = (groups.find(Boolean) ?? "") + sign;
      const { least, most = 512, needsDigit } = kinds[beginning] as KeyOptions;
      const begin = match.index + sign.length;
      if (!isKeyAt(text, begin) && foldEnd(text, begin) === begin) return nothing;
      if (!atKeyStart(text, begin - beginning.length)) return nothing;
      const run = keyRun(text, begin, Math.min(text.length, begin + MOST_MATCH), most, least);
      if (run.count < least || (needsDigit && !/\d/.test(text.slice(begin, run.end)))) return nothing;
      return { spans: withoutFolds(text, begin, run.end) };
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

const END_ARMOUR = /-----END [A-Z0-9 ]{0,40}PRIVATE KEY-----/y;
const LONGEST_BODY = 24 * 1024;
const BASE64 = /[A-Za-z0-9+/=]/;
/** Letters of the key, its header lines, line breaks, and what a session puts around them. */
const BODY = /^[A-Za-z0-9+/=\s:,.\-\\"']+$/;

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
    }
  }
  return spans;
}

/** Private keys in their armour. */
export function pemPrivateKey(): Rule {
  return {
    pattern: /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY-----/g,
    hint: "PRIVATE KEY-----",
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

const WORDS = new Set([
  "true",
  "false",
  "null",
  "none",
  "undefined",
  "string",
  "number",
  "required",
  "optional",
  "changeme",
]);
const IS_PASSWORD = /pass(?:word|wd)|pwd/i;
/** Where a program takes it from is no secret. */
const FROM_ELSEWHERE = /^(?:process\.env|os\.environ|import\.meta|env\.|secrets\.|config\.|\$)/;

/** Whether what a name of this kind is given can be the secret itself. */
export function looksSecret(value: string, lead: string): boolean {
  if (/^[\d.+-]*$/.test(value) || /^\*+$/.test(value) || WORDS.has(value.toLowerCase())) return false;
  if (FROM_ELSEWHERE.test(value)) return false;
  if (IS_PASSWORD.test(lead)) return value.length >= 4;
  return value.length >= 12 && /\d/.test(value) && /[A-Za-z]/.test(value);
}

const ASSIGNED =
  /(?:api[_ -]?key|access[_-]?key|secret[_-]?key|private[_-]?key|signing[_-]?key|encryption[_-]?key|auth[_-]?key|secret|token|password|passwd|pwd|credential)([\w-]{0,32})(?:\\{0,8}["'`])?[ \t]{0,8}(?::=|=>|[:=])[ \t]{0,8}(?:\\{0,8}["'`])?(?:bearer[ ]{1,4}|basic[ ]{1,4})?([^\s"'`\\,;<>(){}[\]]{1,4096})/gi;

/** Whatever is given to something that is called a secret. */
const assignment: Rule = {
  pattern: ASSIGNED,
  find: (match) => {
    const [whole, suffix = "", value = ""] = match;
    // "tokenizer" is another word; "tokens" and "token_value" aren't.
    if (/^[a-z]/.test(suffix) && !/^s(?![a-z])/.test(suffix)) return nothing;
    const lead = whole.slice(0, whole.length - value.length);
    const end = match.index + whole.length;
    return looksSecret(value, lead) ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** "https://name:password@host" */
const inAddress: Rule = {
  pattern: /:\/\/[^\s/:@"'\\<>]{0,128}:([^\s/@"'\\<>]{3,256})@/g,
  hint: "://",
  find: (match) => {
    const end = match.index + match[0].length - 1;
    const value = match[1] ?? "";
    return FROM_ELSEWHERE.test(value) || /^[*{]/.test(value) ? nothing : { spans: [[end - value.length, end]] };
  },
};

/** Where nothing else says that it is a secret. */
const bearer: Rule = {
  pattern: /[Bb]earer[ ]{1,4}([\w~+/.-]{16,4096}={0,2})/g,
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    return /\d/.test(value) ? { spans: [[end - value.length, end]] } : nothing;
  },
};

const ofLength = (least: number, ...beginnings: string[]) =>
  Object.fromEntries(beginnings.map((beginning) => [beginning, { least }]));

/** Change `RULES_VERSION` with any change here: what was masked by other rules is never sent. */
export const RULES: readonly Rule[] = [
  pemPrivateKey(),
  jwt(),
  providerKeys({
    ...ofLength(
      20,
      "sk-",
      "rk-",
      "sk_live_",
      "sk_test_",
      "rk_live_",
      "whsec_",
      "gsk_",
      "xai-",
      "pplx-",
      "tvly-",
      "hf_",
    ),
    ...ofLength(
      20,
      "github_pat_",
      "glpat-",
      "dop_v1_",
      "shpat_",
      "lin_api_",
      "ntn_",
      "dckr_pat_",
      "pypi-",
      "ya29.",
      "r8_",
    ),
    ...ofLength(36, "ghp_", "gho_", "ghu_", "ghs_", "ghr_", "npm_"),
    ...ofLength(10, "xoxa-", "xoxb-", "xoxe-", "xoxo-", "xoxp-", "xoxr-", "xoxs-", "xapp-"),
    "AGE-SECRET-KEY-1": { least: 50 },
    AIza: { least: 35, most: 35 },
    AKIA: { least: 16, most: 16 },
    ASIA: { least: 16, most: 16 },
    "SG.": { least: 16 },
    // Where nothing else says that it is a secret.
  }),
  bearer,
  inAddress,
  assignment,
];
