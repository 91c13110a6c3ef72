import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import type { Row } from "../row.ts";

declare const stream: (turnId: string, seconds: number) => Promise<number>;

const SECONDS = 3;
const MOST_WRITES = SECONDS * 20 + 1;
/** A busy computer lets the page write less often, and then its work would look small. */
const FEWEST_WRITES = SECONDS * 5;

/** What the processor has done for a page so far, in milliseconds, however busy the computer is with other things. */
async function clockOf(page: Page): Promise<() => Promise<number>> {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await inspector.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
  };
}

const PLAIN_PAGE = `<!doctype html><div style="height: 90vh; overflow: auto"><script>
  const view = document.querySelector("div");
  async function stream(_, seconds) {
    const end = performance.now() + seconds * 1000;
    let text = view.appendChild(document.createElement("p"));
    for (let piece = 1, shown = 0, held = ""; performance.now() < end; piece++) {
      await new Promise((resolve) => setTimeout(resolve, 5));
      held += "word ";
      if (performance.now() - shown < 50) continue;
      text.append(held);
      if (piece % 40 < 10) text = view.appendChild(document.createElement("p"));
      view.scrollTop = view.scrollHeight;
      shown = performance.now();
      held = "";
    }
  }
</script></div>`;

export default {
  name: "200 pieces a second into 10,000 messages: work of the page for each second",
  unit: "ms",
  goal: { value: 100 },
  rounds: 5,
  reference: "a page that shows the words and nothing else",
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const page = await browser.newPage();
    const script = fileURLToPath(new URL("../chat/streaming.tsx", import.meta.url));
    await page.goto(await serveComponentPage(script, scope));
    await page.locator("[data-chat-message-row]").last().waitFor();
    const worked = await clockOf(page);
    const plain = await browser.newPage();
    await plain.setContent(PLAIN_PAGE);
    const workedPlain = await clockOf(plain);
    let turns = 0;
    return {
      ours: async () => {
        const before = await worked();
        const writes = await page.evaluate(([turn, seconds]) => stream(turn, seconds), [
          `new-${turns++}`,
          SECONDS,
        ] as const);
        if (writes > MOST_WRITES) throw new Error(`The store was written ${writes} times in ${SECONDS} s`);
        if (writes < FEWEST_WRITES) return Infinity;
        return ((await worked()) - before) / SECONDS;
      },
      reference: async () => {
        const before = await workedPlain();
        await plain.evaluate((seconds) => stream("", seconds), SECONDS);
        return ((await workedPlain()) - before) / SECONDS;
      },
    };
  },
} satisfies Row;
