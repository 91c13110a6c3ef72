/**
 * The languages of the interface, and whether all texts of each are there. Until then it speaks English, for its words
 * would be mixed with English ones.
 */
const whole = {
  // English
  en: true,
  // 简体中文
  "zh-CN": true,
  // 繁體中文
  "zh-TW": true,
  // Deutsch
  de: true,
  // Español
  es: true,
  // Français
  fr: true,
  // Italiano
  it: true,
  // 日本語
  ja: true,
  // 한국어
  ko: true,
};

export type Language = keyof typeof whole;
export const languages = Object.keys(whole) as readonly Language[];
export const isWhole = (language: Language): boolean => whole[language];

/** The interface's language for a tag such as "de-AT", "zh_HK" or "zh-Hant". */
export function languageOf(tag: string): Language | undefined {
  try {
    const locale = new Intl.Locale(tag.replaceAll("_", "-"));
    // Only then, for the browser reads a long list for it first.
    const isTraditional = () => locale.maximize().script === "Hant";
    const wanted = locale.language === "zh" ? (isTraditional() ? "zh-TW" : "zh-CN") : locale.language;
    return languages.find((known) => known === wanted);
  } catch {
    return undefined;
  }
}
