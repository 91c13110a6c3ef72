import { expect, test } from "vitest";
import { logLine } from "#shared/delegation-log.ts";
import { chatPage } from "#test/support/chat-page.ts";
import { standsStill } from "./view.ts";

const asked = ", asked at length".repeat(9);
const lines = Array.from({ length: 4000 }, (_, at) =>
  at % 10 === 9 ? logLine("assistant", `Thought ${at}`) : logLine("tool", `web_search "question ${at}${asked}"`),
);

const goal = `Look everywhere, ${"also under the stones, ".repeat(5)}please. Save it to \`/a/b\``;

test("the work of a sub-agent is followed while it goes on, and read afterwards", async () => {
  const { page, composer, holds } = await chatPage({
    turns: [
      {
        steps: [
          { delegate: [{ goal, hold: "half", log: lines, preview: "Found it" }] },
          { say: "Your helper is back." },
        ],
      },
    ],
  });
  await composer.fill("Go");
  await page.keyboard.press("Enter");
  await holds.held("half");
  // The device may not know yet of a log that has only just begun.
  const tooEarly = { status: 404, json: { code: 404, message: "no such task" } };
  await page.route(/\/tasks\/0\/log/, (route) => route.fulfill(tooEarly), { times: 1 });
  await page
    .getByTestId("delegation-banner")
    .getByRole("button", { name: /^Look everywhere.* Working$/ })
    .click();
  const log = page.getByRole("region", { name: "What the helper did" });
  // Only what is in sight is there, however long it is.
  await log.getByText("Thought 1999").waitFor();
  expect(await log.locator("button").count()).toBeLessThan(80);

  // Who reads further up stays there.
  await log.hover();
  await page.mouse.wheel(0, -3000);
  await page.getByRole("button", { name: "Go to the newest message" }).waitFor();
  await standsStill(log);
  const place = () => log.evaluate(({ scrollTop }) => scrollTop);
  const before = await place();
  holds.release("half");
  await page.getByRole("dialog").getByText("Found it").waitFor();
  await standsStill(log);
  expect(Math.abs((await place()) - before)).toBeLessThan(2);
  await page.keyboard.press("Escape");

  const card = page.getByTestId("delegation-summary-card");
  await card.getByText("1 task done").waitFor();
  // In a narrow window it is no wider than its conversation.
  const room = () =>
    card.evaluate((element) => element.parentElement!.clientWidth - element.getBoundingClientRect().width);
  const size = page.viewportSize()!;
  await page.setViewportSize({ ...size, width: 360 });
  await expect.poll(room).toBe(0);
  await page.setViewportSize(size);
  await page.reload();
  await card.getByRole("button", { name: /^Look everywhere.* Done/ }).click();
  const step = log.getByRole("button", { name: "question 0," });
  expect(await step.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0);
  await log.evaluate((one) => one.scrollTo(0, one.scrollHeight));
  await log.getByText("Thought 3999").waitFor();
  const copied = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer();
      document.dispatchEvent(new ClipboardEvent("copy", { clipboardData, cancelable: true }));
      return clipboardData.getData("text/plain") || String(getSelection());
    });
  // The list hides each row until it knows its height, which takes a busy computer long.
  await log
    .locator("[data-list-row]")
    .first()
    .evaluate((row: HTMLElement) => void (row.style.visibility = "hidden"));
  await page.getByRole("dialog").getByText("Found it").click({ clickCount: 3 });
  expect((await copied()).trim()).toBe("Found it");
  await log.press("Control+a");
  expect((await copied()).match(/Thought \d+/g)).toHaveLength(400);
});
