import type { Locator } from "playwright-core";
import { vi } from "vitest";

/**
 * Clicks in an app until it has done what it should. Until the picture of a new page is there, the browser gives
 * clicks on it to the page around it, and the app's scripts may begin later than its buttons are seen.
 */
export const clickUntil = (target: Locator, result: Locator | (() => Promise<unknown>)): Promise<void> =>
  vi.waitFor(
    async () => {
      if (await target.isVisible()) await target.click({ timeout: 3000 });
      await (typeof result === "function" ? result() : result.waitFor({ timeout: 3000 }));
    },
    { timeout: 60_000 },
  );
