import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { restingPlace } from "#test/support/at-rest.ts";
import { componentPage, openProfile } from "#test/support/pages.ts";

/** Nothing lies over the middle of this button. */
const isFree = (page: Page, name: string) =>
  page.getByRole("button", { name, exact: true }).evaluate((button) => {
    const { left, top, width, height } = button.getBoundingClientRect();
    return document.elementFromPoint(left + width / 2, top + height / 2) === button;
  });

test("who leaves a notice for another place is there, not back where they came from", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  // All tests share one clipboard, and another one may be cutting and pasting.
  await page.evaluate(() => void (navigator.clipboard.writeText = () => Promise.resolve()));
  await page.getByRole("button", { name: "Tell" }).click();
  await page.locator("[data-sonner-toast]").click();
  await page.getByRole("button", { name: "Copy report" }).click();
  expect(await page.evaluate(() => document.activeElement?.textContent)).toMatch(/^Cop/);
});

test.each([380, 600, 1000])("a notice stands whole in the middle of a window that is %i wide", async (width) => {
  const page = await (await openProfile({ viewport: { width, height: 500 } })).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.getByRole("button", { name: "Tell" }).click();
  const box = await restingPlace(page.locator("[data-sonner-toast]"));
  const [left, right] = [box.x, width - box.x - box.width];
  expect(left).toBeGreaterThanOrEqual(16);
  expect(Math.abs(left - right)).toBeLessThanOrEqual(1);
});

test("a notice stands below what is pressed, and its text keeps its width beside a long button", async () => {
  const page = await (await openProfile({ viewport: { width: 1000, height: 500 } })).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.evaluate(() => {
    const button = document.createElement("button");
    Object.assign(button.style, { position: "fixed", top: "30px", left: "480px", width: "60px", height: "40px" });
    button.textContent = "Save";
    document.body.append(button);
  });
  await page.getByRole("button", { name: "Offer" }).click();
  await page.locator("[data-sonner-toast]").waitFor();
  await expect.poll(() => isFree(page, "Save")).toBe(true);
  expect((await restingPlace(page.locator("[data-sonner-toast] [data-content]"))).width).toBeGreaterThan(200);
});

test.each([
  ["a dialog", "<div role='dialog'>"],
  ["a question in a chat", "<section>"],
])("a notice makes room for %s that comes below it", async (_, frame) => {
  const page = await (await openProfile({ viewport: { width: 1000, height: 700 } })).newPage();
  await page.clock.install();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.getByRole("button", { name: "Offer" }).click();
  const notice = page.locator("[data-sonner-toast]");
  const { x, y } = await restingPlace(notice);
  // Long after the press.
  await page.clock.runFor(10_000);
  await page.evaluate(
    ([frame, left, top]) => {
      const place = document.createElement("div");
      Object.assign(place.style, { position: "fixed", left: `${left}px`, top: `${top}px`, background: "white" });
      place.innerHTML = `${frame}<button data-agrees style='width: 360px; height: 48px'>Delete</button>`;
      document.body.append(place);
    },
    [frame, x, y] as const,
  );
  await expect.poll(() => isFree(page, "Delete")).toBe(true);
  await notice.waitFor();
});
