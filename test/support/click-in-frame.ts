import type { Locator } from "playwright-core";
import { expect } from "vitest";

/**
 * Clicks once in a frame. The browser takes no clicks for a page that has only just come or come back, until its first
 * picture is seen, nor while a window closes that the page has opened; and a second click that comes too late would mean
 * something else.
 */
export async function clickInFrame(target: Locator, button: "left" | "middle" = "left"): Promise<void> {
  const heard = await target.evaluateHandle(() => {
    const heard = { click: false };
    for (const name of ["click", "auxclick"])
      addEventListener(name, () => (heard.click = true), { capture: true, once: true });
    return heard;
  });
  // What leads elsewhere takes the page along.
  const isHeard = () => heard.evaluate(({ click }) => click).catch(() => true);
  await expect
    .poll(async () => {
      // The last click may have come late, and its button be gone.
      if (await isHeard()) return true;
      await target.click({ button });
      return isHeard();
    })
    .toBe(true);
}
