import { fileURLToPath } from "node:url";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import type { Row } from "../row.ts";

declare const stream: (turnId: string, seconds: number) => Promise<number>;

const SECONDS = 3;
const MOST_WRITES = SECONDS * 20 + 1;

export default {
  name: "200 pieces a second into 10,000 messages: work of the page for each second",
  unit: "ms",
  goal: { value: 100 },
  rounds: 3,
  async prepare(scope) {
    const page = await (await openBrowser(scope)).newPage();
    const script = fileURLToPath(new URL("../chat/streaming.tsx", import.meta.url));
    await page.goto(await serveComponentPage(script, scope));
    await page.locator("[data-chat-message-row]").last().waitFor();
    const inspector = await page.context().newCDPSession(page);
    // What the processor does for the page, however busy the computer is with other things.
    await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
    const worked = async () => {
      const { metrics } = await inspector.send("Performance.getMetrics");
      return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
    };
    let turns = 0;
    return {
      ours: async () => {
        const before = await worked();
        const writes = await page.evaluate(([turn, seconds]) => stream(turn, seconds), [
          `new-${turns++}`,
          SECONDS,
        ] as const);
        if (writes > MOST_WRITES) throw new Error(`The store was written ${writes} times in ${SECONDS} s`);
        return ((await worked()) - before) / SECONDS;
      },
    };
  },
} satisfies Row;
