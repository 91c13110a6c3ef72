import { openBrowser, servePage } from "../browser.ts";
import type { Row } from "../row.ts";

declare const openRail: (count: number) => number;

export default {
  name: "5,000 conversations in the rail",
  unit: "ms",
  reference: "50 conversations",
  goal: { ratio: 1.5 },
  rounds: 20,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.goto(await servePage(scope, "rail"));
    await page.waitForSelector("[data-conversation-list-scroll]");
    const open = (count: number) => () => page.evaluate((n) => openRail(n), count);
    return { ours: open(5000), reference: open(50) };
  },
} satisfies Row;
