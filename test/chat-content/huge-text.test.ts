import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Scope } from "#shared/scope.ts";
import { componentPage, openProfile } from "#test/support/pages.ts";
import { workOf } from "#test/support/processor-time.ts";
import type { ReplyPage } from "./page.tsx";

const scope = new Scope();
let page: Page;
let work: () => Promise<number>;
beforeAll(async () => {
  page = await (await openProfile({}, scope)).newPage();
  work = await workOf(page);
});
afterAll(() => scope.end());

/** A reply of numbered words, each written in the same way. The page puts it together: megabytes take long to send. */
type Reply = { start?: string; count: number; word: string; between: string };

const draw = (reply: Reply) =>
  page.evaluate(({ start = "", count, word, between }) => {
    const words = Array.from({ length: count }, (_, at) => word.replace("#", `word${at}`));
    const { replyPage } = globalThis as unknown as { replyPage: ReplyPage };
    replyPage.draw({ content: start + words.join(between) });
  }, reply);

test.each<[string, Reply, string]>([
  ["one line of 2 MB", { count: 190_000, word: "#", between: " " }, ".long-paragraph"],
  ["20,000 paragraphs", { count: 20_000, word: "**#**", between: "\n\n" }, "strong"],
  ["one paragraph of 20,000 lines", { count: 20_000, word: "**#**", between: "\n" }, "strong"],
  ["a list of 10,000 items", { count: 10_000, word: "1. **#**", between: "\n" }, "li > strong"],
  [
    "a table of 5,000 rows",
    { start: "| a | b |\n|-|-|\n", count: 5000, word: "| **#** | b |", between: "\n" },
    "td > strong",
  ],
  ["50,000 lines of code", { start: "```js\n", count: 50_000, word: "run(#)", between: "\n" }, "pre"],
])("%s: the page stays usable, and all of it is there", async (_, reply, drawn) => {
  await page.goto(componentPage("test/chat-content/page.tsx"));
  await draw({ start: "Loads what draws replies.", count: 0, word: "", between: "" });
  await page.locator(".markdown-group").waitFor();
  await work();
  await draw(reply);
  expect(await work()).toBeLessThan(1000);

  await page.evaluate(() => scrollTo(0, document.documentElement.scrollHeight / 2));
  const inView = () =>
    page.evaluate((wanted) => {
      const { innerHeight } = window;
      const tops = [...document.querySelectorAll(wanted)].map((element) => element.getBoundingClientRect());
      return tops.some(({ top, bottom }) => top < innerHeight && bottom > 0);
    }, drawn);
  await expect.poll(inView).toBe(true);

  const copied = await page.evaluate(() => {
    getSelection()!.selectAllChildren(document.querySelector("main")!);
    const words =
      getSelection()!
        .toString()
        .match(/word\d+/g) ?? [];
    return { count: words.length, firstWrong: words.find((word, at) => word !== `word${at}`) };
  });
  expect(copied).toEqual({ count: reply.count, firstWrong: undefined });
});
