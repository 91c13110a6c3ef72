import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { launchApplication, type Launched } from "./launch-application.ts";
import { PATIENCE, pressAsUsersDo, tellWhyItFailed } from "./pages.ts";

export type Application = Pick<Launched, "log" | "ended" | "end" | "pid"> & {
  /** The page of the main window. */
  page: () => Promise<Page>;
  /** Waits for a page that isn't the application's own, by the begin of its address. */
  foreignPage: (begin: string) => Promise<Page>;
};

/** The application, which ends with the test. */
export async function startApplication(
  folder: string,
  settings: Record<string, string> = {},
  headless = true,
): Promise<Application> {
  const { browser, pages, ...launched } = await launchApplication(folder, settings, { headless });
  for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE);
  // Else it would still write into its folder, and ask at addresses that the next test's servers have by then.
  onTestFinished(async () => {
    await launched.end();
  });
  onTestFinished(() => browser.close());
  for (const context of browser.contexts()) {
    tellWhyItFailed(context, () => `The application said:\n${launched.log().slice(-2000)}`);
  }
  return {
    ...launched,
    page: async () => {
      const found = pages().find((page) => page.url().includes("/index.html"));
      if (!found) throw new Error("the main window shows no page");
      pressAsUsersDo(found);
      await found.emulateMedia({ reducedMotion: "reduce" });
      return found;
    },
    foreignPage: async (begin) => {
      const isIt = (page: Page) => page.url().startsWith(begin);
      await expect.poll(() => pages().some(isIt)).toBe(true);
      return pages().find(isIt) as Page;
    },
  };
}
