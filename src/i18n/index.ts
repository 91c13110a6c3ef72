import i18n from "i18next";
import { initReactI18next } from "react-i18next";
import { isWhole } from "#shared/languages.ts";
import { createLanguageSwitch } from "./language-switch.ts";
import { formattingLocale, type Language, languages } from "./languages.ts";
import agent from "./locales/en/agent.first.json" with { type: "json" };
import auth from "./locales/en/auth.first.json" with { type: "json" };
import chat from "./locales/en/chat.first.json" with { type: "json" };
import common from "./locales/en/common.json" with { type: "json" };
import device from "./locales/en/device.json" with { type: "json" };
import error from "./locales/en/error.first.json" with { type: "json" };
import type en from "./locales/en/index.ts";
import notice from "./locales/en/notice.json" with { type: "json" };
import profile from "./locales/en/profile.first.json" with { type: "json" };
import { closeSeams, markSeams } from "./seams.ts";
import { namespaceOf, type TextFile } from "./tables.ts";

declare module "i18next" {
  interface CustomTypeOptions {
    defaultNS: "common";
    resources: typeof en;
  }
}

i18n.on("languageChanged", (language) => {
  // Fonts and line heights follow the document's language.
  if (typeof document !== "undefined") document.documentElement.lang = language;
});

/** What the first screen needs. A module beside this one brings each further file with the screens that use it. */
const first = {
  "agent.first": agent,
  "auth.first": auth,
  "chat.first": chat,
  common,
  device,
  "error.first": error,
  notice,
  "profile.first": profile,
} satisfies Partial<Record<TextFile, object>>;

void i18n
  .use(initReactI18next)
  .use(markSeams)
  .use(closeSeams)
  .init({
    lng: "en",
    fallbackLng: "en",
    defaultNS: "common",
    resources: { en: Object.fromEntries(Object.entries(first).map(([file, texts]) => [namespaceOf(file), texts])) },
    interpolation: { escapeValue: false, alwaysFormat: true },
    postProcess: closeSeams.name,
    initAsync: false,
  });

/** The list of all files is long, so it comes with the first text that isn't English. */
const loaderFor = (language: Language) => async (file: TextFile) =>
  isWhole(language) ? (await import("./locale-files.ts")).readTexts(language, file) : {};
const languageSwitch = createLanguageSwitch(
  i18n,
  Object.keys(first) as TextFile[],
  Object.fromEntries(languages.map((language) => [language, loaderFor(language)])),
);
export const { bringTexts, changeLanguage, ensureLocaleLoaded, startLanguage, followOtherWindows } = languageSwitch;

/** The language that the interface is in now. */
export const getCurrentResolvedLanguage = (): Language => (i18n.resolvedLanguage ?? "en") as Language;
/** The user's language and region, for services and texts of others. */
export const languageTag = (): string => formattingLocale(getCurrentResolvedLanguage());
/** How the interface writes dates, times, numbers and lists. All its clocks count to 24, as those of tasks do. */
export const uiLocale = (): string => `${languageTag()}-u-hc-h23`;

export { i18n };
export const t = i18n.t;
export { useTranslation } from "react-i18next";
