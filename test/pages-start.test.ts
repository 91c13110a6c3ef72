import { expect, test } from "vitest";
import { openProfile } from "./support/pages.ts";

const looks = () => ({
  dark: document.documentElement.classList.contains("dark"),
  language: document.documentElement.lang,
});

test("theme and language come back, and reach the other window", async () => {
  const profile = await openProfile({ colorScheme: "light", locale: "fr-FR" });
  const [first, second] = await Promise.all([profile.newPage(), profile.newPage()]);
  await first.goto("/");
  await first.waitForFunction(() => document.documentElement.lang === "fr");
  expect(await first.evaluate(() => [localStorage.getItem("morvane_theme"), "desktop" in window])).toEqual([
    "system",
    false,
  ]);

  await second.goto("/");
  await second.evaluate(() => {
    localStorage.setItem("morvane_theme", "dark");
    localStorage.setItem("morvane_language", "de");
  });
  await first.waitForFunction(() => document.documentElement.matches(".dark:lang(de)"));

  // The theme is there before any module runs.
  await profile.route("**/*.js", (route) => route.abort());
  await second.reload();
  expect(await second.evaluate(looks)).toEqual({ dark: true, language: "en" });
  await profile.unroute("**/*.js");
  await second.reload();
  await second.waitForFunction(() => document.documentElement.matches(".dark:lang(de)"));
});

test("a signed-out user gets back to the address after signing in", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto("/#/workspace/files?path=/a");
  await page.waitForURL(/#\/signin\?/);
  const search = new URLSearchParams(new URL(page.url()).hash.split("?")[1]);
  expect(search.get("redirectTo")).toBe("/workspace/files?path=%2Fa");
});

test("a browser that may keep nothing shows the application all the same", async () => {
  const page = await (await openProfile()).newPage();
  await page.addInitScript(() => {
    const get = () => {
      throw new DOMException("Access is denied for this document.", "SecurityError");
    };
    for (const name of ["localStorage", "sessionStorage"])
      Object.defineProperty(window, name, { get, configurable: true });
  });
  await page.goto("/");
  await page.getByRole("textbox").first().fill("demo@example.com");
  expect(await page.evaluate(() => Object.keys(localStorage))).toContain("morvane_theme");
});
