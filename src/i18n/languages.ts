import { type Language, languageOf, languages } from "#shared/languages.ts";
import { oneOf, type ReadBy } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "../utils/storage/index.ts";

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

export const getStoredLanguagePreference = (): LanguagePreference =>
  readPreference(storage.getString(STORAGE_KEYS.language)) ?? "system";

/** Calls the listener when another window stored something else. */
export function onLanguageFromElsewhere(listener: () => void): () => void {
  // A full clear names no key.
  const hear = ({ key }: StorageEvent) => (key === STORAGE_KEYS.language || key === null) && listener();
  addEventListener("storage", hear);
  return () => removeEventListener("storage", hear);
}
