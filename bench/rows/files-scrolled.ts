import { fileURLToPath } from "node:url";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import type { Row } from "../row.ts";
import { scriptClock } from "../script-clock.ts";

const STEPS = 300;

export default {
  name: "100,000 files pass by from end to end: script of the page",
  unit: "ms",
  goal: { ratio: 3 },
  rounds: 5,
  reference: "virtua with one text in each row",
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const measure = async (script: string) => {
      const page = await browser.newPage({ viewport: { width: 800, height: 700 } });
      await page.goto(await serveComponentPage(fileURLToPath(new URL(script, import.meta.url)), scope));
      await page.locator("[role=row]").first().waitFor();
      const worked = await scriptClock(page);
      return async () => {
        const before = await worked();
        await page.evaluate(async (steps) => {
          const isScroller = (one: Element) =>
            one.scrollHeight > 1_000_000 && getComputedStyle(one).overflowY === "auto";
          const list = [...document.querySelectorAll("*")].find(isScroller);
          if (!list) throw new Error("nothing scrolls");
          for (let step = 0; step <= steps; step++) {
            list.scrollTop = ((list.scrollHeight - list.clientHeight) * step) / steps;
            await new Promise(requestAnimationFrame);
          }
        }, STEPS);
        return (await worked()) - before;
      };
    };
    return { ours: await measure("../files/file-rows.tsx"), reference: await measure("../files/virtua-rows.tsx") };
  },
} satisfies Row;
