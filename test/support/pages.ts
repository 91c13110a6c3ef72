import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Locator,
  type Page,
} from "playwright-core";
import { setTimeout as pause } from "node:timers/promises";
import { inject, onTestFinished } from "vitest";
import type { Scope } from "#shared/scope.ts";

function pageOf(pages: Record<string, string>, script: string): string {
  const page = pages[script];
  if (!page) throw new Error(`no page was built of ${script}`);
  return page;
}

/** Where the page around a single component is served, by its script `test/FOLDER/...page.tsx`. */
export const componentPage = (script: string): string => pageOf(inject("componentPages"), script);

/**
 * A folder with a page that runs one module `test/FOLDER/...-page.ts`, for tests of code that has no screen of its own.
 */
export const modulePage = (module: string): string => pageOf(inject("modulePages"), module);

/** A page can be slow where many tests share few processors. */
export const PATIENCE = 120_000;

let browser: Promise<Browser> | undefined;

/**
 * A fresh browser profile that ends with the test, or with a scope for tests that share it. Its pages open the
 * application at "/": `page.goto("/#/workspace")`.
 */
export async function openProfile(options: BrowserContextOptions = {}, scope?: Scope): Promise<BrowserContext> {
  browser ??= chromium.connect(inject("browserAddress"));
  const profile = await (
    await browser
  ).newContext({ baseURL: inject("pagesAddress"), reducedMotion: "reduce", ...options });
  profile.setDefaultTimeout(PATIENCE);
  profile.once("page", pressAsUsersDo);
  if (scope) {
    scope.add(() => void profile.close());
    return profile;
  }
  onTestFinished(() => profile.close());
  tellWhyItFailed(profile);
  return profile;
}

/** What a failure that never comes again can be understood by stands in its message. */
export function tellWhyItFailed(profile: BrowserContext, log = () => ""): void {
  const warnings: string[] = [];
  profile.on("console", (message) => {
    if (/^(?:warning|error)$/.test(message.type())) warnings.push(message.text());
  });
  const textOf = async (page: Page) => {
    const text = await page.locator("body").innerText({ timeout: 5000 }).catch(String);
    return `${page.url()} showed:\n${text.replaceAll(/\n+/g, "\n")}`;
  };
  // These run from the last to the first, so the pages are still there.
  onTestFinished(async ({ task }) => {
    const [error] = task.result?.state === "fail" ? (task.result.errors ?? []) : [];
    if (!error) return;
    const shown = await Promise.all(profile.pages().map(textOf));
    const said = `The pages said:\n${warnings.slice(-10).join("\n")}`;
    error.message += [...shown, said, log()].map((text) => `\n\n${text.slice(-2500)}`).join("");
  });
}

let isPatched = false;
/**
 * A locator takes the focus to its element by itself, and of two presses of Enter in a row, of which the second one meets
 * another button, only the first counts. Users get to the second button by other keys.
 */
export function pressAsUsersDo(page: Page): void {
  if (isPatched) return;
  isPatched = true;
  const locators = Object.getPrototypeOf(page.locator("html")) as Locator;
  // oxlint-disable-next-line typescript/unbound-method -- it is called with its locator below
  const press = locators.press;
  locators.press = async function (this: Locator, key, options) {
    if (key === "Enter" || key === " " || key === "Space") {
      // What agrees to something rests at first, and whoever sees that waits.
      for (let times = 0; times < 200 && !(await this.isEnabled()); times++) await pause(50);
      await press.call(this, "Shift", options);
    }
    return press.call(this, key, options);
  };
}
