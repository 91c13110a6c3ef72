import type { FormatterModule, PostProcessorModule } from "i18next";

/**
 * Chinese and Japanese texts leave a blank around names and numbers for those in other scripts: "给 Tolv 留言". Beside
 * a name in their own script it would be a gap within the sentence.
 */
const SEAM = "\0";
const OWN = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3001-\u301f\uff01-\uff5e]`;
/** The marks that keep a name's direction to itself may stand between. */
const GAPS = new RegExp(`(?<=${OWN})(?: (\\u2068?)${SEAM}|${SEAM}(\\u2069?) )(?=${OWN})`, "gu");

/** Marks both ends of a word that is put into a text. The texts name no formats of their own. */
export const markSeams: FormatterModule = {
  type: "formatter",
  init: () => {},
  add: () => {},
  addCached: () => {},
  format: (value: unknown) => (typeof value === "string" ? SEAM + value + SEAM : value) as string,
};

export const closeSeams: PostProcessorModule = {
  type: "postProcessor",
  name: "seams",
  process: (text: unknown) =>
    (typeof text === "string" && text.includes(SEAM)
      ? text.replace(GAPS, "$1$2").replaceAll(SEAM, "")
      : text) as string,
};
