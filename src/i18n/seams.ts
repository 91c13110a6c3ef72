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

/** French shortens "de" and "que" before a name with a vowel: "les réglages d’Anna". */
const ELISION = /(?<=\b(?:d|qu))e (\u2068?)\0(?=[aeiouœà-æè-ïò-öù-ü])/gi;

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
    const isFrench = (options.lng ?? translator.language) === "fr";
    return (isFrench ? text.replace(ELISION, "’$1") : text.replace(GAPS, "$1$2")).replaceAll(SEAM, "");
  },
};
