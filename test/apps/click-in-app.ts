import type { Locator } from "playwright-core";
import { expect } from "vitest";

/**
 * Clicks once on the page of an app. The browser takes no clicks for a page that has only just come, until its first picture
 * is seen, nor while a window closes that the page has opened; and a second click that comes too late would mean something
 * else.
 */
export async function clickInApp(target: Locator, button: "left" | "middle" = "left"): Promise<void> {
  const heard = await target.evaluateHandle(() => {
    const heard = { click: false };
    for (const name of ["click", "auxclick"])
      addEventListener(name, () => (heard.click = true), { capture: true, once: true });
    return heard;
  });
  const isHeard = async () => {
    await target.click({ button });
    // What leads elsewhere takes the page along.
    return heard.evaluate(({ click }) => click).catch(() => true);
  };
  await expect.poll(isHeard).toBe(true);
}
