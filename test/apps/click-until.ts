import type { Locator } from "playwright-core";
import { vi } from "vitest";

/** For a page that has only just come: until its first picture is seen, the browser may take no clicks for it. */
export const clickUntil = (target: Locator, result: Locator | (() => Promise<unknown>)): Promise<void> =>
  vi.waitFor(
    async () => {
      if (await target.isVisible()) await target.click({ timeout: 3000 }).catch(() => {});
      await (typeof result === "function" ? result() : result.waitFor({ timeout: 3000 }));
    },
    { timeout: 60_000 },
  );
