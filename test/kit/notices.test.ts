import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("who leaves a notice for another place is there, not back where they came from", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.getByRole("button", { name: "Tell" }).click();
  await page.locator("[data-sonner-toast]").click();
  await page.getByRole("button", { name: "Copy report" }).click();
  expect(await page.evaluate(() => document.activeElement?.textContent)).toMatch(/^Cop/);
});
