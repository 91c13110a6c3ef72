import { fileURLToPath } from "node:url";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import type { Row } from "../row.ts";
import { scriptClock } from "../script-clock.ts";

declare const openFolder: (times: number) => Promise<void>;

const TIMES = 10;

export default {
  name: "a folder with 10,000 known entries is opened and closed: script of the page",
  unit: "ms",
  goal: { ratio: 0.5 },
  rounds: 5,
  reference: "react-arborist with the same rows",
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const measure = async (script: string) => {
      const page = await browser.newPage();
      await page.goto(await serveComponentPage(fileURLToPath(new URL(script, import.meta.url)), scope));
      await page.locator("[role=treeitem]").first().waitFor();
      const worked = await scriptClock(page);
      return async () => {
        const before = await worked();
        await page.evaluate((times) => openFolder(times), TIMES);
        return ((await worked()) - before) / TIMES;
      };
    };
    return {
      ours: await measure("../files/library-tree.tsx"),
      reference: await measure("../references/react-arborist.mjs"),
    };
  },
} satisfies Row;
