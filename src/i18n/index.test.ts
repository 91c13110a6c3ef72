import { expect, test } from "vitest";
import { isWhole } from "#shared/languages.ts";
import { formattingLocale, languages } from "./languages.ts";
import en from "./locales/en/index.ts";
import "./agent.ts";
import { ensureLocaleLoaded, i18n } from "./schedule.ts";
import { withEnglishMeetingFallback } from "./tables.ts";

test("texts that come with their screens are there in every language that is whole", async () => {
  await Promise.all(languages.map(ensureLocaleLoaded));
  const shown = languages.map((language) => i18n.t("schedule:title", { lng: language }));
  const isEnglish = languages.map((language) => language === "en" || !isWhole(language));
  expect(shown.map((title) => title === en.schedule.title)).toEqual(isEnglish);
});

test.each([
  ["Tolv", "给 Tolv 发消息", "Write to Tolv"],
  ["小助手", "给小助手发消息", "Write to 小助手"],
  ["AI 管家", "给 AI 管家发消息", "Write to AI 管家"],
  ["<b>&", "给 <b>& 发消息", "Write to <b>&"],
])("a Chinese text has blanks around %s only where it ends in another script", async (agent, chinese, english) => {
  await ensureLocaleLoaded("zh-CN");
  const texts = (["zh-CN", "en"] as const).map((lng) => i18n.t("chat:composer.write", { lng, agent }));
  expect(texts).toEqual([chinese, english]);
});

test.each([
  ["Anna", "Réglages d’Anna", "Qui est Anna, sa façon de parler et de travailler."],
  ["Élodie", "Réglages d’Élodie", "Qui est Élodie, sa façon de parler et de travailler."],
  ["Tolv", "Réglages de Tolv", "Qui est Tolv, sa façon de parler et de travailler."],
])("French shortens its words before %s where the name has a vowel", async (name, ...texts) => {
  await ensureLocaleLoaded("fr");
  const shown = (["agent:settingsOf", "agent:soul.intro"] as const).map((key) => i18n.t(key, { lng: "fr", name }));
  expect(shown).toEqual(texts);
});

test.each([
  ["it", "Scadono il {{name}}.", "8 maggio", "Scadono l’8 maggio."],
  ["it", "Scadono il {{name}}.", "18 maggio", "Scadono il 18 maggio."],
  ["it", "Vale fino al {{name}}.", "11 maggio", "Vale fino all’11 maggio."],
  ["it", "Scrivi a {{name}}", "Anna", "Scrivi ad Anna"],
  ["fr", "Jusqu’au {{name}}", "1 mai", "Jusqu’au 1er mai"],
  ["fr", "Jusqu’au {{name}}", "11 mai", "Jusqu’au 11 mai"],
  ["es", "WeChat y {{name}}", "iMessage", "WeChat e iMessage"],
  ["es", "WeChat y {{name}}", "Telegram", "WeChat y Telegram"],
  ["es", "Cada día a las {{name}}", "1:05", "Cada día a la 1:05"],
  ["es", "Cada día a las {{name}}", "13:05", "Cada día a las 13:05"],
  ["de", "{{name}}. Der Ordner bleibt.", "Vor 5 Min.", "Vor 5 Min. Der Ordner bleibt."],
  ["en", "Sent to \u2068{{name}}\u2069.", "Acme Inc.", "Sent to \u2068Acme Inc.\u2069"],
  ["en", "Saved as {{name}}.txt", "Dr.", "Saved as Dr..txt"],
  ["ja", "{{name}}。残ります。", "動きません。", "動きません。残ります。"],
])("%s: “%s” with %s", (lng, defaultValue, name, text) => {
  expect(i18n.t("common:unwritten", { lng, defaultValue, name })).toBe(text);
});

test("amounts are written as the user writes them", async () => {
  await ensureLocaleLoaded("zh-CN");
  const texts = [999, 1284].map((count) => i18n.t("common:preview.camera.events", { lng: "en", count }));
  expect(texts).toEqual(["999 events", "1,284 events"]);
});

test("nor does a Chinese name that keeps its own direction stand apart", async () => {
  await ensureLocaleLoaded("zh-CN");
  const asks = ["小助手", "Tolv"].map((agent) => i18n.t("chat:composer.asks", { lng: "zh-CN", agent }).slice(0, 9));
  expect(asks).toEqual(["\u2068小助手\u2069有问题要", "\u2068Tolv\u2069 有问"]);
});

test("meeting texts that a language lacks are English, whole groups stay its own", () => {
  const english = {
    start: "Start",
    export: { pdf: "PDF", word: "Word" },
    reportSections: { summary: "Summary", tasks: "Tasks" },
    voiceLibrary: { title: "Voices", mode: { auto: "Automatic" } },
  };
  const own = { export: { pdf: "PDF-Datei" }, reportSections: { tasks: "Aufgaben" }, voiceLibrary: "damaged" };
  expect(withEnglishMeetingFallback({ meeting: own }, { meeting: english }).meeting).toEqual({
    start: "Start",
    export: { pdf: "PDF-Datei" },
    reportSections: { summary: "Summary", tasks: "Aufgaben" },
    voiceLibrary: { title: "Voices", mode: { auto: "Automatic" } },
  });
});

test("dates follow the system's own variety of the interface language", () => {
  const tags = ["zh-TW", "de-AT", "en-GB", "en-US"];
  expect((["en", "de", "fr", "zh-CN"] as const).map((language) => formattingLocale(language, tags))).toEqual([
    "en-GB",
    "de-AT",
    "fr",
    "zh-CN",
  ]);
});
