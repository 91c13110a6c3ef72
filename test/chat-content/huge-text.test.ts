import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Scope } from "#shared/scope.ts";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openProfile } from "#test/support/pages.ts";
import type { ReplyPage } from "./page.tsx";

const scope = new Scope();
let address: string;
beforeAll(async () => {
  address = await serveComponentPage(fileURLToPath(new URL("page.tsx", import.meta.url)), scope);
});
afterAll(() => scope.end());

const draw = (page: Page, content: string) =>
  page.evaluate(
    (given) => (globalThis as unknown as { replyPage: ReplyPage }).replyPage.draw({ content: given }),
    content,
  );

/** What the page has made the processor do since the last time, in milliseconds. */
async function workOf(page: Page): Promise<() => Promise<number>> {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
  let before = 0;
  return async () => {
    const { metrics } = await inspector.send("Performance.getMetrics");
    const now = (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
    const work = now - before;
    before = now;
    return work;
  };
}

const words = (count: number, write: (word: string) => string, between = "\n"): string =>
  Array.from({ length: count }, (_, at) => write(`word${at}`)).join(between);

test.each<[string, number, string, string]>([
  ["one line of 2 MB", 190_000, words(190_000, (word) => word, " "), ".long-paragraph"],
  ["20,000 paragraphs", 20_000, words(20_000, (word) => `**${word}**`, "\n\n"), "strong"],
  ["one paragraph of 20,000 lines", 20_000, words(20_000, (word) => `**${word}**`), "strong"],
  ["a list of 10,000 items", 10_000, words(10_000, (word) => `1. **${word}**`), "li > strong"],
  ["a table of 5,000 rows", 5000, `| a | b |\n|-|-|\n${words(5000, (word) => `| **${word}** | b |`)}`, "td > strong"],
  ["50,000 lines of code", 50_000, `\`\`\`js\n${words(50_000, (word) => `run(${word})`)}\n\`\`\``, "pre"],
])(
  "%s: the page stays usable, and all of it is there",
  async (_, count, content, drawn) => {
    const page = await (await openProfile()).newPage();
    await page.goto(address);
    await draw(page, "Loads what draws replies.");
    await page.locator(".markdown-group").waitFor();
    const work = await workOf(page);
    await work();
    await draw(page, content);
    expect(await work()).toBeLessThan(1000);

    await page.evaluate(() => scrollTo(0, document.documentElement.scrollHeight / 2));
    const inView = () =>
      page.evaluate((wanted) => {
        const { innerHeight } = window;
        const tops = [...document.querySelectorAll(wanted)].map((element) => element.getBoundingClientRect());
        return tops.some(({ top, bottom }) => top < innerHeight && bottom > 0);
      }, drawn);
    await expect.poll(inView, { timeout: 10_000 }).toBe(true);

    const copied = await page.evaluate(() => {
      getSelection()!.selectAllChildren(document.querySelector("main")!);
      return getSelection()!.toString();
    });
    expect(copied.match(/word\d+/g)).toEqual(Array.from({ length: count }, (_, at) => `word${at}`));
  },
  60_000,
);
