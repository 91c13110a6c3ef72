import type { JSHandle, Locator } from "playwright-core";
import { expect } from "vitest";

function listen(): { click: boolean } {
  const heard = { click: false };
  for (const name of ["click", "auxclick"])
    addEventListener(name, () => (heard.click = true), { capture: true, once: true });
  return heard;
}

/**
 * Clicks once in a frame. The browser takes no clicks for a page that has only just come or come back, until its first
 * picture is seen, nor while a window closes that the page has opened; and a second click that comes too late would mean
 * something else.
 */
export async function clickInFrame(target: Locator, button: "left" | "middle" = "left"): Promise<void> {
  let heard: JSHandle<{ click: boolean }> | undefined;
  let isClicked = false;
  const isHeard = async () => {
    // What leads elsewhere takes the page along. One that was replaced before the click has heard nothing.
    const answer = await heard?.evaluate(({ click }) => click).catch(() => isClicked || undefined);
    if (answer === undefined) heard = await target.evaluateHandle(listen);
    return answer ?? false;
  };
  await expect
    .poll(async () => {
      // The last click may have come late, and its button be gone.
      if (await isHeard()) return true;
      // What the page has opened may still stand before it.
      if (isClicked) await target.page().bringToFront();
      // Whoever reads the failure learns what stood in the way.
      try {
        await target.click({ button, timeout: 20_000 });
      } catch (error) {
        return (error as Error).message;
      }
      isClicked = true;
      return (await isHeard()) || "clicked, and nothing heard";
    })
    .toBe(true);
}
