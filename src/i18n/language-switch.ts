import type { i18n } from "i18next";
import { waitAtMost } from "#shared/within-time.ts";
import { newestQuestion } from "../utils/session/newest-question.ts";
import { type Language, type LanguagePreference, resolveLanguagePreference, storedLanguage } from "./languages.ts";
import { namespaceOf, type TextFile, withEnglishMeetingFallback } from "./tables.ts";

type TextLoader = (file: TextFile) => Promise<object>;
export type LocaleLoaders = Partial<Record<Language, TextLoader>>;

/** So long a screen waits for texts in its own language. */
const patienceForTexts = 800;

/**
 * Loads languages on first use and switches between them. Of several quick changes only the last one counts, in
 * whatever order their tables arrive. `first` names the files whose English texts the instance has.
 */
export function createLanguageSwitch(instance: i18n, first: readonly TextFile[], localeLoaders: LocaleLoaders) {
  const broughtFiles = new Set(first);
  const loadedFiles = new Map<Language, Set<TextFile>>();
  const loadedLocales = new Set<Language>(["en"]);
  const localeLoadPromises = new Map<Language, Promise<void>>();
  const switches = newestQuestion();

  /** Gives a language what English has by now. */
  async function fill(language: Language): Promise<void> {
    const loader = localeLoaders[language];
    if (!loader) throw new Error(`There are no texts in "${language}"`);
    const loaded = loadedFiles.get(language) ?? new Set();
    loadedFiles.set(language, loaded);
    const missing = [...broughtFiles].filter((file) => !loaded.has(file));
    const found = await Promise.all(missing.map(loader));
    for (const [at, file] of missing.entries()) {
      const texts = found[at] ?? {};
      const english = { meeting: instance.getResourceBundle("en", "meeting") as object };
      const whole = file === "meeting" ? withEnglishMeetingFallback({ meeting: texts }, english).meeting : texts;
      instance.addResourceBundle(language, namespaceOf(file), whole, true, true);
      loaded.add(file);
    }
    // A screen may have brought another one meanwhile.
    if (missing.length) await fill(language);
  }

  async function load(language: Language): Promise<void> {
    await fill(language);
    loadedLocales.add(language);
  }

  /** Settles when the languages that the interface has been in have what English has, or when a screen can't wait. */
  async function fillAll(): Promise<void> {
    if (!loadedFiles.size) return;
    const filled = Promise.all([...loadedFiles.keys()].map(fill)).catch((error: unknown) =>
      console.warn("[i18n] couldn't load the texts of a screen", error),
    );
    if ((await waitAtMost(patienceForTexts, filled, "late")) === "late")
      void filled.then(() => instance.changeLanguage(instance.language));
  }

  /** A screen brings its English texts, and waits for those of its own language. */
  function bringTexts(file: TextFile, english: object): Promise<void> {
    broughtFiles.add(file);
    instance.addResourceBundle("en", namespaceOf(file), english, true, true);
    return fillAll();
  }

  // English texts that came in any other way are followed as well, but nobody waits for them.
  instance.store.on("added", (language: string, namespace: string) => {
    if (language !== "en" || [...broughtFiles].some((file) => namespaceOf(file) === namespace)) return;
    broughtFiles.add(namespace as TextFile);
    if (loadedFiles.size) void fillAll().then(() => instance.changeLanguage(instance.language));
  });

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
  const show = (preference: LanguagePreference): Promise<boolean> =>
    switches.ask(async (isNewest) => {
      const language = resolveLanguagePreference(preference);
      try {
        if (!loadedLocales.has(language)) await ensureLocaleLoaded(language);
      } catch (error) {
        if (!isNewest()) return false;
        throw error;
      }
      if (!isNewest()) return false;
      await instance.changeLanguage(language);
      return isNewest();
    });

  /** Switches and remembers the preference. False when a later request took over. */
  async function changeLanguage(preference: LanguagePreference): Promise<boolean> {
    if (!(await show(preference))) return false;
    storedLanguage.set(preference);
    return true;
  }

  /** The page shows the fall-back language, because the preferred one was slow. It comes as soon as its texts do. */
  function retryInitialLocaleInBackground(
    language: Language,
    preference: LanguagePreference,
    isNewest: () => boolean,
    fallback: Language,
    timedOut: Promise<void>,
  ): void {
    clearLocaleLoadIfCurrent(language, timedOut);
    let applied = false;
    const apply = async () => {
      const isWanted = isNewest() && storedLanguage.get() === preference;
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
  async function startLanguage(patience = patienceForTexts): Promise<void> {
    const isNewest = switches.still();
    const preference = storedLanguage.get();
    const language = resolveLanguagePreference(preference);
    const loading = ensureLocaleLoaded(language);
    const loaded = loading.then(
      () => true,
      () => false,
    );
    const isLoaded = await waitAtMost(patience, loaded, false);
    if (!isNewest()) return;
    if (isLoaded) await instance.changeLanguage(language);
    else retryInitialLocaleInBackground(language, preference, isNewest, "en", loading);
  }

  /** Shows what another window chose. */
  const followOtherWindows = (): (() => void) =>
    storedLanguage.follow((isElsewhere) => {
      if (!isElsewhere) return;
      show(storedLanguage.get()).catch((error: unknown) =>
        console.warn("[i18n] couldn't follow another window", error),
      );
    });

  return { bringTexts, changeLanguage, ensureLocaleLoaded, startLanguage, followOtherWindows };
}
