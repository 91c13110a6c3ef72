import { openBrowser } from "../browser.ts";
import { conversationPage } from "../conversation/open.ts";
import type { Row } from "../row.ts";

declare const openList: () => Promise<number>;

export default {
  name: "A full conversation of 2,000 messages is drawn at its newest",
  unit: "ms",
  reference: "virtua",
  goal: { ratio: 2 },
  rounds: 12,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const open = async (script: string) => {
      const page = await conversationPage(scope, browser, script);
      return () => page.evaluate(() => openList());
    };
    return { ours: await open("ours.tsx"), reference: await open("virtua.tsx") };
  },
} satisfies Row;
