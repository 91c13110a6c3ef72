import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { restingPlace } from "#test/support/at-rest.ts";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("who leaves a notice for another place is there, not back where they came from", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  // All tests share one clipboard, and another one may be cutting and pasting.
  await page.evaluate(() => void (navigator.clipboard.writeText = () => Promise.resolve()));
  await page.getByRole("button", { name: "Tell" }).click();
  await page.locator("[data-sonner-toast]").focus();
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

/** A sheet beside a rail, with buttons that raise notices. */
async function besideRail(width: number, search = ""): Promise<Page> {
  const page = await (await openProfile({ viewport: { width, height: 700 } })).newPage();
  await page.goto(componentPage("test/kit/notices-page.tsx") + search);
  return page;
}

test.each([
  ["in the title row", 1280, "", 14],
  ["below a row with a search field", 1280, "?search", 68],
  ["below the row of a narrow sheet", 900, "", 68],
])("notices stand in the middle of the sheet, %s, the newest on top", async (_, width, search, top) => {
  const page = await besideRail(width, search);
  await page.getByRole("button", { name: "Offer" }).click();
  const offer = page.locator("[data-sonner-toast]").filter({ hasText: "bread" });
  const first = await restingPlace(offer);
  const sheet = await page.locator("[data-module-surface] > *").evaluate((sheet) => sheet.getBoundingClientRect());
  expect([Math.round(first.y), Math.round(first.x + first.width / 2)]).toEqual([
    top,
    Math.round(sheet.x + sheet.width / 2),
  ]);
  await page.getByRole("button", { name: "Long" }).click();
  const newer = await restingPlace(page.locator("[data-sonner-toast]").filter({ hasText: "What was said" }));
  const older = await restingPlace(offer);
  expect([Math.round(newer.y), Math.round(older.y - newer.y - newer.height)]).toEqual([top, 12]);
  if (top > 14) return;
  const title = await page.getByRole("heading").boundingBox();
  expect(newer.x - title!.x - title!.width).toBeGreaterThanOrEqual(24);
});

test("a browser that can't hold notices beside something shows them below the title row, in the middle", async () => {
  const page = await besideRail(1280);
  await page.evaluate(() => {
    const leaveOut = (rules: CSSStyleSheet | CSSGroupingRule) => {
      for (let at = rules.cssRules.length - 1; at >= 0; at--) {
        const rule = rules.cssRules[at];
        if (rule instanceof CSSSupportsRule && rule.conditionText.includes("anchor")) rules.deleteRule(at);
        else if (rule instanceof CSSGroupingRule) leaveOut(rule);
      }
    };
    for (const sheet of document.styleSheets) leaveOut(sheet);
  });
  await page.getByRole("button", { name: "Offer" }).click();
  const { x, y, width } = await restingPlace(page.locator("[data-sonner-toast]"));
  expect([Math.round(y), Math.round(x + width / 2)]).toEqual([68, 640]);
});

test("what lies below a notice can be pressed and scrolled, and a long text be read whole", async () => {
  const page = await besideRail(900);
  await page.getByRole("button", { name: "Long" }).click();
  const notice = page.locator("[data-sonner-toast]");
  const { x, y, height } = await restingPlace(notice);
  await page.mouse.click(x + 60, y + height / 2);
  expect(await page.title()).toBe("below");
  await page.mouse.wheel(0, 300);
  await expect.poll(() => page.getByTestId("text").evaluate((text) => text.scrollTop)).toBeGreaterThan(0);
  await page.getByRole("button", { name: "More" }).click();
  await expect.poll(async () => (await notice.boundingBox())!.height).toBeGreaterThan(height);
  await notice.getByRole("button", { name: "Close" }).click();
  await notice.waitFor({ state: "detached" });
});

test("a notice stays for as long as its button has the focus", async () => {
  const page = await besideRail(900);
  await page.clock.install();
  await page.getByRole("button", { name: "Offer" }).click();
  const button = page.getByRole("button", { name: "Open", exact: true });
  await button.focus();
  await page.clock.runFor(700_000);
  expect(await button.count()).toBe(1);
  await page.getByRole("button", { name: "Below" }).focus();
  await expect.poll(async () => (await page.clock.runFor(700_000), button.count())).toBe(0);
});
