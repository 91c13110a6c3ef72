import type { Language } from "#shared/languages.ts";

const COMMON: readonly [Language, RegExp][] = [
  ["de", /[äöüß]|(?<!\p{L})(?:ich|du|dich|dir|was|wie|und|ist|der|das|nicht|hallo|danke)(?!\p{L})/giu],
  ["es", /[¿¡ñ]|(?<!\p{L})(?:qué|que|puedo|cómo|llamo|hola|gracias|estos|y|el|los)(?!\p{L})/giu],
  ["fr", /[çêœ]|(?<!\p{L})(?:vous|je|est|comment|bonjour|merci|et|le|les|moment|puis|quoi)(?!\p{L})/giu],
  ["it", /(?<!\p{L})(?:cosa|ti|non|più|sono|come|posso|ciao|grazie|questo|per|di|che|vuoi)(?!\p{L})/giu],
];

/** In which of our languages somebody speaks, as far as one can tell from a line. */
export function spokenLanguage(text: string): Language {
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)) return "ja";
  if (/\p{Script=Hangul}/u.test(text)) return "ko";
  if (/\p{Script=Han}/u.test(text)) return /[麼這們說為幫謝開]/.test(text) ? "zh-TW" : "zh-CN";
  const [likeliest] = COMMON.map(([language, words]) => ({ language, count: text.match(words)?.length ?? 0 })).toSorted(
    (a, b) => b.count - a.count,
  );
  return likeliest?.count ? likeliest.language : "en";
}
