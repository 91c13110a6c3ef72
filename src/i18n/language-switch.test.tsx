import { createInstance } from "i18next";
import { afterEach, expect, test } from "vitest";
import { createLanguageSwitch } from "./language-switch.ts";
import { resolveDeviceLanguage } from "./languages.ts";

const key = "morvane_language";
afterEach(() => localStorage.clear());

/** A page whose languages arrive when the test says so. */
async function openPage() {
  const instance = createInstance();
  await instance.init({ lng: "en", fallbackLng: "en", resources: { en: { common: { retry: "Try again" } } } });
  const fetches: Record<string, PromiseWithResolvers<object>[]> = { ja: [], de: [] };
  const loader = (language: string) => () => {
    const fetch = Promise.withResolvers<object>();
    fetches[language]?.push(fetch);
    return fetch.promise;
  };
  const languages = createLanguageSwitch(instance, ["common"], { ja: loader("ja"), de: loader("de") });
  const arrive = (language: string, fetch = 0) =>
    fetches[language]?.[fetch]?.resolve({ retry: `retry in ${language}` });
  const state = () => ({ shown: instance.t("common:retry"), stored: localStorage.getItem(key) });
  return { ...languages, fetches, arrive, state };
}

test.each([
  [["pt-BR", "de-AT"], "de"],
  [["zh_Hant", "en"], "zh-TW"],
  [["zh-HK"], "zh-TW"],
  [["zh-SG"], "zh-CN"],
  [["xx"], "en"],
  [[], "en"],
])("a system that prefers %j gets %s", (tags, language) => {
  expect(resolveDeviceLanguage(tags)).toBe(language);
});

test("of two quick changes the last one counts, whenever its texts arrive", async () => {
  const page = await openPage();
  const [japanese, english] = [page.changeLanguage("ja"), page.changeLanguage("en")];
  expect(await english).toBe(true);
  page.arrive("ja");
  expect(await japanese).toBe(false);
  expect(page.state()).toEqual({ shown: "Try again", stored: "en" });
  expect(await page.changeLanguage("ja")).toBe(true);
  expect([page.state(), page.fetches.ja?.length]).toEqual([{ shown: "retry in ja", stored: "ja" }, 1]);
});

test("a failed load changes nothing, and the next try fetches again", async () => {
  const page = await openPage();
  const attempts = [page.changeLanguage("de"), page.ensureLocaleLoaded("de")];
  page.fetches.de?.[0]?.reject(new Error("no file"));
  expect((await Promise.allSettled(attempts)).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect(page.state()).toEqual({ shown: "Try again", stored: null });
  const again = page.changeLanguage("de");
  page.arrive("de", 1);
  expect([await again, page.fetches.de?.length]).toEqual([true, 2]);
  await expect(page.changeLanguage("fr")).rejects.toThrow("no texts");
});

test("a slow first language is shown when it arrives", async () => {
  localStorage.setItem(key, "de");
  const page = await openPage();
  await page.startLanguage(0);
  expect(page.state().shown).toBe("Try again");
  page.arrive("de", 0);
  await expect.poll(() => page.state().shown).toBe("retry in de");
});

test("a slow first language gives way to the user's choice", async () => {
  localStorage.setItem(key, "de");
  const page = await openPage();
  await page.startLanguage(0);
  await page.changeLanguage("en");
  page.arrive("de", 0);
  page.arrive("de", 1);
  await page.ensureLocaleLoaded("de");
  await Promise.resolve();
  expect(page.state()).toEqual({ shown: "Try again", stored: "en" });
});

test("another window's choice is shown", async () => {
  const page = await openPage();
  const forget = page.followOtherWindows();
  localStorage.setItem(key, "ja");
  dispatchEvent(new StorageEvent("storage", { key }));
  page.arrive("ja");
  await expect.poll(() => page.state().shown).toBe("retry in ja");
  forget();
});
