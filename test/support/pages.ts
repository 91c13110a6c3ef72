import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from "playwright-core";
import { inject, onTestFinished } from "vitest";

let browser: Promise<Browser> | undefined;

/** A fresh browser profile that ends with the test. Its pages open the application at "/": `page.goto("/#/workspace")`. */
export async function openProfile(options: BrowserContextOptions = {}): Promise<BrowserContext> {
  browser ??= chromium.connect(inject("browserAddress"));
  const profile = await (
    await browser
  ).newContext({ baseURL: inject("pagesAddress"), reducedMotion: "reduce", ...options });
  onTestFinished(() => profile.close());
  return profile;
}
