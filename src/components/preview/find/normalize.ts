/** The most characters of a document that are searched. */
export const MAX_FIND_CHARACTERS = 4 * 1024 * 1024;

/**
 * A text as it is searched, in small letters and with single spaces. For each of its units, `starts` and `ends` tell which
 * characters of the original it came from.
 */
export type NormalizedText = { value: string; starts: Uint32Array; ends: Uint32Array };

const isSpace = (code: number): boolean =>
  code <= 0x20
    ? code === 0x20 || (code >= 0x09 && code <= 0x0d)
    : code >= 0xa0 &&
      (code === 0xa0 ||
        code === 0x1680 ||
        (code >= 0x2000 && code <= 0x200a) ||
        code === 0x2028 ||
        code === 0x2029 ||
        code === 0x202f ||
        code === 0x205f ||
        code === 0x3000 ||
        code === 0xfeff);

const JOINED = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;
/** All of these scripts stand above this character. */
const FIRST_JOINED = 0x1100;
const isJoined = (code: number): boolean => code >= FIRST_JOINED && JOINED.test(String.fromCodePoint(code));

const PIECE = 8192;

/** Collects units with the places that they came from. Some characters become longer as small letters. */
class Places {
  starts: Uint32Array;
  ends: Uint32Array;
  #length = 0;
  constructor(expected: number) {
    this.starts = new Uint32Array(expected);
    this.ends = new Uint32Array(expected);
  }
  add(units: number, start: number, end: number): void {
    const length = this.#length + units;
    if (length > this.starts.length) this.#grow(length);
    this.starts.fill(start, this.#length, length);
    this.ends.fill(end, this.#length, length);
    this.#length = length;
  }
  #grow(needed: number): void {
    const [{ starts }, { ends }] = [this, this];
    const size = Math.max(needed, starts.length * 2);
    this.starts = new Uint32Array(size);
    this.ends = new Uint32Array(size);
    this.starts.set(starts);
    this.ends.set(ends);
  }
}

/**
 * Upper case counts as lower case, and any run of white space as one space. A line break between two Chinese, Japanese or
 * Korean characters counts as nothing, as those scripts have no spaces there.
 */
export function normalize(text: string, trackOffsets = true): NormalizedText {
  const places = trackOffsets ? new Places(text.length) : undefined;
  const pieces: string[] = [];
  let piece = "";
  let last = 0;
  const add = (units: string, start: number, end: number) => {
    piece += units;
    places?.add(units.length, start, end);
    if (piece.length < PIECE) return;
    pieces.push(piece);
    piece = "";
  };
  for (let at = 0; at < text.length;) {
    const code = text.codePointAt(at) ?? 0;
    const start = at;
    if (isSpace(code)) {
      let breaks = 0;
      while (at < text.length && isSpace(text.charCodeAt(at))) if (text.charCodeAt(at++) === 0x0a) breaks++;
      const isWrap = breaks === 1 && isJoined(last) && isJoined(text.codePointAt(at) ?? 0);
      if (!isWrap) add(" ", start, at);
      continue;
    }
    at += code > 0xffff ? 2 : 1;
    last = code;
    add(code < 0x80 ? (LOWER[code] ?? "") : String.fromCodePoint(code).toLowerCase(), start, at);
  }
  pieces.push(piece);
  const { starts, ends } = places ?? { starts: new Uint32Array(), ends: new Uint32Array() };
  return { value: pieces.join(""), starts, ends };
}

const LOWER = Array.from({ length: 0x80 }, (_, code) => String.fromCharCode(code).toLowerCase());
