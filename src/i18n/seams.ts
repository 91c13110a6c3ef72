import type { FormatterModule, PostProcessorModule } from "i18next";
import { formattingLocale, type Language } from "./languages.ts";

/**
 * Chinese and Japanese texts leave a blank around names and numbers for those in other scripts: "给 Tolv 留言". Beside
 * a name in their own script it would be a gap within the sentence.
 */
const SEAM = "\0";
const OWN = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3001-\u301f\uff01-\uff5e]`;
/** The marks that keep a name's direction to itself may stand between. */
const GAPS = new RegExp(`(?<=${OWN})(?: (\\u2068?)${SEAM}|${SEAM}(\\u2069?) )(?=${OWN})`, "gu");

/** Small words change before a name or a date, by the way it begins. */
const BEFORE: Partial<Record<string, readonly (readonly [RegExp, string])[]>> = {
  // "les réglages d’Anna", "jusqu’au 1er mai"
  fr: [
    [/(?<=\b(?:d|qu))e (\u2068?)\0(?=[aeiouœà-æè-ïò-öù-ü])/gi, "’$1"],
    [/(?<=\b(?:le|au|du) \u2068?\0)1(?=\0|\s\p{L})/giu, "1er"],
  ],
  // "l’8 maggio", "fino all’11 maggio", "scrivi ad Anna"
  it: [
    [/\bil (\u2068?)\0(?=(?:8|11)(?!\d))/g, "l’$1"],
    [/(?<=\b(?:a|da|de|ne))l (\u2068?)\0(?=(?:8|11)(?!\d))/gi, "ll’$1"],
    [/(?<=\ba)(?= [“\u2068]*\0a)/gi, "d"],
  ],
  // "WeChat e iMessage", "a la 1:05"
  es: [
    [/(?<=\s)y(?= \u2068?\0h?[ií](?![aeo]))/gi, "e"],
    [/(?<=a la)s(?= \0?1:)/g, ""],
  ],
};

/** "Acme Inc." or "5 Min." at the end of a sentence has its full stop already. */
const SECOND_STOPS = /(?<=[.!?…]\0\u2069?)\.(?![\p{L}\p{N}.])|(?<=[。！？]\0\u2069?)。/gu;

/** How many there are of something. Other numbers may be years or codes. */
const AMOUNTS: ReadonlySet<unknown> = new Set(["count", "done", "total"]);
const amount = (value: number, language: string | undefined) =>
  value.toLocaleString(formattingLocale((language ?? "en") as Language));

/** Marks both ends of a word that is put into a text, and writes amounts as the user does: "1,284 files". */
export const markSeams: FormatterModule = {
  type: "formatter",
  init: () => {},
  add: () => {},
  addCached: () => {},
  format: (value: unknown, _format, language, options) => {
    if (typeof value === "string") return SEAM + value + SEAM;
    const isAmount = typeof value === "number" && value >= 1000 && AMOUNTS.has(options?.["interpolationkey"]);
    return isAmount ? amount(value, language) : (value as string);
  },
};

export const closeSeams: PostProcessorModule = {
  type: "postProcessor",
  name: "seams",
  process: (text: unknown, _key, options: { lng?: string }, translator: { language: string }) => {
    if (typeof text !== "string" || !text.includes(SEAM)) return text as string;
    const rules = BEFORE[options.lng ?? translator.language] ?? [[GAPS, "$1$2"]];
    return rules
      .reduce((shown, [from, to]) => shown.replace(from, to), text.replaceAll(SECOND_STOPS, ""))
      .replaceAll(SEAM, "");
  },
};
