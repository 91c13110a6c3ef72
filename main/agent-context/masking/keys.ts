/**
 * Where keys begin and end in what an agent wrote down. Texts are read as Latin-1, one character for each byte, so every
 * position is a place in the file.
 */

/** The longest thing that is looked at as a whole. */
export const MOST_MATCH = 32 * 1024;
/** A key's begin is told by what stands before it, up to here. */
export const LEFT_CONTEXT = 40;

const KEY = new Uint8Array(256);
for (const character of "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-")
  KEY[character.charCodeAt(0)] = 1;
/** The letters of most keys and tokens. */
export const isKeyAt = (text: string, at: number): boolean => KEY[text.charCodeAt(at)] === 1;

const BACKSLASH = 92;
const NEW_LINE = 10;
const RETURN = 13;

const backslashesTo = (text: string, at: number): number => {
  let end = at;
  while (text.charCodeAt(end) === BACKSLASH && end - at < 32) end++;
  return end;
};

/**
 * The end of a line break that stands here, as a text has it or as a session stores it, however often it was escaped; the
 * place itself when there is none.
 */
export function foldEnd(text: string, at: number): number {
  const code = text.charCodeAt(at);
  if (code === NEW_LINE) return at + 1;
  if (code === RETURN) return text.charCodeAt(at + 1) === NEW_LINE ? at + 2 : at;
  if (code !== BACKSLASH) return at;
  const letter = backslashesTo(text, at);
  if (text[letter] === "n") return letter + 1;
  if (text[letter] !== "r") return at;
  const next = backslashesTo(text, letter + 1);
  return next > letter + 1 && text[next] === "n" ? next + 1 : at;
}

export const isHex = (text: string, from: number, to: number) => /^[\da-fA-F]+$/.test(text.slice(from, to));

const COLOUR_BEGINS = new RegExp(`(?:${String.fromCharCode(27)}|\\\\u001b|\\\\x1b|\\\\033|\\\\e)$`, "i");

/** A colour, as a terminal writes it or as a session stores it: "\u001b[31m". */
function endsColour(text: string, at: number): boolean {
  let bracket = at - 2;
  while (bracket > at - 19 && /[\d;]/.test(text[bracket] ?? "")) bracket--;
  return text[bracket] === "[" && COLOUR_BEGINS.test(text.slice(Math.max(0, bracket - 6), bracket));
}

/** Whether an escape that stands for a separator ends right before this place: "\n", "%3D", "\u003d", a colour. */
function endsEscape(text: string, at: number): boolean {
  const [last, before] = [text[at - 1] ?? "", text.charCodeAt(at - 2)];
  if (before === BACKSLASH && (last === "n" || last === "r" || last === "t")) return true;
  if (text[at - 3] === "%") return isHex(text, at - 2, at);
  if (text[at - 5] === "u" && text.charCodeAt(at - 6) === BACKSLASH && isHex(text, at - 4, at)) return true;
  return /[A-Za-z]/.test(last) && /[\d;[]/.test(text[at - 2] ?? "") && endsColour(text, at);
}

/** Whether a key that stands here is a word of its own, and no part of a longer one. */
export function atKeyStart(text: string, index: number): boolean {
  let at = index;
  // A line that was deleted in a comparison, or the option of a command.
  for (let dashes = 0; dashes < 2 && text[at - 1] === "-"; dashes++) at--;
  return at === 0 || !isKeyAt(text, at - 1) || endsEscape(text, at);
}

/** Reads on from here over letters of a key, and over line breaks inside it for as long as more of it must follow. */
export function keyRun(
  text: string,
  from: number,
  end: number,
  max: number,
  foldsUntil: number,
): { end: number; count: number } {
  let at = from;
  let count = 0;
  while (at < end && count < max) {
    if (isKeyAt(text, at)) {
      at++;
      count++;
      continue;
    }
    const next = count < foldsUntil ? foldEnd(text, at) : at;
    if (next === at || next >= end || !isKeyAt(text, next)) break;
    at = next;
  }
  return { end: at, count };
}

type Run = { from: number; end: number; folds: { at: number; sum: number }[] };

/** Whole runs of key letters with the line breaks inside them. Each is read once, from wherever it is asked about. */
export class KeyRuns {
  #text = "";
  #runs: Run[] = [];

  /** Where the run that stands here ends, and how many letters it has up to there. */
  from(text: string, at: number): { end: number; count: number } {
    if (this.#text !== text) {
      this.#text = text;
      this.#runs = [];
    }
    let run = this.#runs.find(({ from, end }) => from <= at && at <= end);
    if (!run) {
      run = read(text, at);
      // A token has two of them.
      this.#runs = [run, ...this.#runs.slice(0, 1)];
    }
    const { end, folds } = run;
    const all = folds.at(-1)?.sum ?? 0;
    return { end, count: end - at - (all - foldedBefore(folds, at)) };
  }
}

function read(text: string, from: number): Run {
  const folds: Run["folds"] = [];
  let sum = 0;
  for (let at = from; ;) {
    while (isKeyAt(text, at)) at++;
    const next = foldEnd(text, at);
    if (next === at || !isKeyAt(text, next)) return { from, end: at, folds };
    sum += next - at;
    folds.push({ at, sum });
    at = next;
  }
}

function foldedBefore(folds: Run["folds"], at: number): number {
  let [low, high] = [0, folds.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (folds[middle]!.at < at) low = middle + 1;
    else high = middle;
  }
  return folds[low - 1]?.sum ?? 0;
}
