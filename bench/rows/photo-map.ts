import { fileURLToPath } from "node:url";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import { longestTask } from "../longest-task.ts";
import type { Row } from "../row.ts";

declare const drawOurs: () => void;
declare const drawTheirs: () => void;

/** Until all bubbles stand. */
const SETTLE_MS = 700;

export default {
  name: "2,000 bubbles come onto the map: the page's longest task",
  unit: "ms",
  goal: { ratio: 1 },
  rounds: 7,
  reference: "leaflet.markercluster with all at once",
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const page = await browser.newPage({ viewport: { width: 1280, height: 1450 } });
    await page.goto(
      await serveComponentPage(fileURLToPath(new URL("../photos/map-bubbles.ts", import.meta.url)), scope),
    );
    const draw = (isOurs: boolean) =>
      longestTask(browser, async () => {
        await page.evaluate((isOurs) => setTimeout(isOurs ? drawOurs : drawTheirs), isOurs);
        await page.waitForTimeout(SETTLE_MS);
      });
    return { ours: () => draw(true), reference: () => draw(false) };
  },
} satisfies Row;
