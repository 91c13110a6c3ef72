import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import type { Home, HomeOptions } from "#sim/home.ts";
import { startApplicationHere } from "./application-here.ts";
import { modulePage, openProfile } from "./pages.ts";
import { homeForTest } from "./simulated-home.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Place = (module: string, options?: HomeOptions) => Promise<{ home: Home; open: () => Promise<Page> }>;

/** Where the application's code runs. Each place opens as many windows as a test likes, with one module in each. */
export const places: Record<"a plain browser" | "the desktop application", Place> = {
  "a plain browser": async (module, options) => {
    const home = await homeForTest({ pages: modulePage(module), port: 0, ...options });
    const profile = await openProfile({ baseURL: home.ready.url ?? "" });
    const open = async () => {
      const page = await profile.newPage();
      await page.goto("/");
      return page;
    };
    return { home, open };
  },
  "the desktop application": async (module, options) => {
    const home = await homeForTest(options);
    const application = await startApplicationHere(temporaryFolder(), modulePage(module), home.settings);
    onTestFinished(() => application.end());
    return { home, open: async () => (await application.open()).page };
  },
};
