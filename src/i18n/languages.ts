import { type Language, languageOf, languages } from "#shared/languages.ts";
import { oneOf, type ReadBy } from "#shared/readers.ts";
import { STORAGE_KEYS } from "../utils/storage/index.ts";
import { storedValue } from "../utils/storage/stored-value.ts";

export { languages };
export type { Language };

const readPreference = oneOf("system", ...languages);
/** A language, or "system" for the languages that the system prefers. */
export type LanguagePreference = ReadBy<typeof readPreference>;

function systemTags(): readonly string[] {
  if (typeof navigator === "undefined") return [];
  return navigator.languages ?? [navigator.language];
}

export function resolveDeviceLanguage(tags = systemTags()): Language {
  for (const tag of tags) {
    const language = languageOf(tag);
    if (language) return language;
  }
  return "en";
}

/** How dates, times and numbers are written: in the system's own variety of the language, where it has one. */
export const formattingLocale = (language: Language, tags = systemTags()): string =>
  tags.find((tag) => tag.startsWith(`${language}-`)) ?? language;

export const resolveLanguagePreference = (preference: LanguagePreference): Language =>
  preference === "system" ? resolveDeviceLanguage() : preference;

/** Shared by all windows. */
export const storedLanguage = storedValue(STORAGE_KEYS.language, (text) => readPreference(text) ?? "system");
