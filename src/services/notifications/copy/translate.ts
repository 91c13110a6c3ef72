import { i18n } from "#src/i18n/profile.ts";

/** Key and values in, text out. */
export type Translator = (key: string, values: Record<string, unknown>) => unknown;

/** Without the usual way out to English: only that shows whether the language has the text. */
const translator = (language: string | null): Translator => {
  const fixed = i18n.getFixedT(language, "profile") as unknown as Translator;
  return (key, values) => fixed(key, values);
};
export const ownTranslator = translator(null);
export const englishTranslator = translator("en");

const looksLikeI18nKey = (text: string): boolean => /^(?:\w+:)?[a-z]\w*(?:\.[a-z]\w*)+$/.test(text);
const hasUnresolvedInterpolation = (text: string): boolean => /\{\{|\}\}|\$t\(|\$\{/.test(text);

/** The text as it may be shown, or an empty one. Never fails. */
export function translated(t: Translator, key: string, params: Readonly<Record<string, unknown>> = {}): string {
  let text: unknown;
  try {
    text = t(key, { ...params, defaultValue: "", fallbackLng: false });
  } catch {
    return "";
  }
  if (typeof text !== "string") return "";
  const plain = text
    .replace(/(?<!\s)\s+(?=[.!?。！？])/g, "")
    .replace(/\s{2,}/g, " ")
    .trim();
  return plain === key || looksLikeI18nKey(plain) || hasUnresolvedInterpolation(plain) ? "" : plain;
}
