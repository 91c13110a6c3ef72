import type { i18n } from "i18next";
import { STORAGE_KEYS, storage } from "../utils/storage/index.ts";
import {
  getStoredLanguagePreference,
  type Language,
  type LanguagePreference,
  onLanguageFromElsewhere,
  resolveLanguagePreference,
} from "./languages.ts";
import type { LanguageTable } from "./tables.ts";

export type LocaleLoaders = Partial<Record<Language, () => Promise<LanguageTable>>>;

const longestFirstLoad = 800;

/**
 * Loads languages on first use and switches between them. Of several quick changes only the last one counts, in
 * whatever order their tables arrive.
 */
export function createLanguageSwitch(instance: i18n, localeLoaders: LocaleLoaders) {
  const loadedLocales = new Set<Language>(["en"]);
  const localeLoadPromises = new Map<Language, Promise<void>>();
  let languageChangeRequestId = 0;

  async function load(language: Language): Promise<void> {
    const loader = localeLoaders[language];
    if (!loader) throw new Error(`There are no texts in "${language}"`);
    // It holds all English texts, which only a page in another language needs at once.
    const [tables, written] = await Promise.all([import("./tables.ts"), loader()]);
    const { translationNamespaces, withEnglishMeetingFallback } = tables;
    const table = withEnglishMeetingFallback(written);
    for (const namespace of translationNamespaces) {
      if (table[namespace]) instance.addResourceBundle(language, namespace, table[namespace], true, true);
    }
    loadedLocales.add(language);
  }

  function clearLocaleLoadIfCurrent(language: Language, current: Promise<void>): void {
    if (localeLoadPromises.get(language) === current) localeLoadPromises.delete(language);
  }

  function ensureLocaleLoaded(language: Language): Promise<void> {
    if (loadedLocales.has(language)) return Promise.resolve();
    const running = localeLoadPromises.get(language);
    if (running) return running;
    const started = load(language);
    localeLoadPromises.set(language, started);
    started.catch(() => clearLocaleLoadIfCurrent(language, started));
    return started;
  }

  /** False when a later request took over. */
  async function show(preference: LanguagePreference): Promise<boolean> {
    const request = ++languageChangeRequestId;
    const language = resolveLanguagePreference(preference);
    try {
      if (!loadedLocales.has(language)) await ensureLocaleLoaded(language);
    } catch (error) {
      if (request !== languageChangeRequestId) return false;
      throw error;
    }
    if (request !== languageChangeRequestId) return false;
    await instance.changeLanguage(language);
    return request === languageChangeRequestId;
  }

  /** Switches and remembers the preference. False when a later request took over. */
  async function changeLanguage(preference: LanguagePreference): Promise<boolean> {
    if (!(await show(preference))) return false;
    storage.setString(STORAGE_KEYS.language, preference);
    return true;
  }

  /** The page shows the fall-back language, because the preferred one was slow. It comes as soon as its texts do. */
  function retryInitialLocaleInBackground(
    language: Language,
    preference: LanguagePreference,
    request: number,
    fallback: Language,
    timedOut: Promise<void>,
  ): void {
    clearLocaleLoadIfCurrent(language, timedOut);
    let applied = false;
    const apply = async () => {
      const isWanted = request === languageChangeRequestId && getStoredLanguagePreference() === preference;
      if (applied || !isWanted || ![instance.resolvedLanguage, instance.language].includes(fallback)) return;
      applied = true;
      try {
        await instance.changeLanguage(language);
      } catch (error) {
        applied = false;
        throw error;
      }
    };
    timedOut.then(apply).catch(() => {});
    ensureLocaleLoaded(language)
      .then(apply)
      .catch((error: unknown) => console.warn("[i18n] background retry failed for", language, error));
  }

  /** Resolves when texts can be shown: in the preferred language, or in English while that one is slow. */
  async function startLanguage(patience = longestFirstLoad): Promise<void> {
    const request = languageChangeRequestId;
    const preference = getStoredLanguagePreference();
    const language = resolveLanguagePreference(preference);
    const loading = ensureLocaleLoaded(language);
    const { promise: waited, resolve: stopWaiting } = Promise.withResolvers<false>();
    const timer = setTimeout(() => stopWaiting(false), patience);
    const isLoaded = await Promise.race([loading.then(() => true).catch(() => false), waited]);
    clearTimeout(timer);
    if (request !== languageChangeRequestId) return;
    if (isLoaded) await instance.changeLanguage(language);
    else retryInitialLocaleInBackground(language, preference, request, "en", loading);
  }

  /** Shows what another window chose. */
  const followOtherWindows = (): (() => void) =>
    onLanguageFromElsewhere(() => {
      show(getStoredLanguagePreference()).catch((error: unknown) =>
        console.warn("[i18n] couldn't follow another window", error),
      );
    });

  return { changeLanguage, ensureLocaleLoaded, startLanguage, followOtherWindows };
}
