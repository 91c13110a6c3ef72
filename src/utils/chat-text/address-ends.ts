import { mapOutsideCode } from "./code-ranges.ts";

const HOST = String.raw`[\w-]{1,63}(?:\.[\w-]{1,63}){1,20}(?::\d{1,5})?`;
/** Punctuation that no address holds as it stands. */
const FOREIGN_MARK = String.raw`\u3000-\u303f\uff00-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65“”‘’…—`;
/** Japanese goes on with its own small words right behind a Latin one. */
const ADDRESS = new RegExp(
  String.raw`(?<![\w/=&?%.<]|=["']|\]\(\s{0,9}|\]:\s{0,9})(?:https?:\/\/|www\.)${HOST}(?:[/?#][^\s<${FOREIGN_MARK}]{0,1000}?(?=[${FOREIGN_MARK}]|(?<=\w)\p{Script=Hiragana})|(?=[^\s\0-\x7f]))`,
  "giu",
);

/**
 * Without "https" an address is found only at the beginning of a word. In the path of a file, or where a link leads, it
 * is a part of the name.
 */
const AFTER_WORDS = new RegExp(
  String.raw`(?=www\.[\w-])(?<=[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])(?<!\]\([^)\n]{0,300}|\/[^\s${FOREIGN_MARK}]{0,300})`,
  "giu",
);

/** It is no comment, whose end would also be that of one which the text has begun before. */
export const ADDRESS_END = "<!END>";

/**
 * Languages without blanks between words go on right behind an address, and the parser would take the rest of the
 * sentence into it. A mark that is never drawn ends it, or lets it begin.
 */
export const endAddresses = (source: string): string =>
  /:\/\/|www\./i.test(source) && /[^\0-\x7f]/.test(source)
    ? mapOutsideCode(source, (text) => text.replace(ADDRESS, `$&${ADDRESS_END}`).replace(AFTER_WORDS, ADDRESS_END))
    : source;
