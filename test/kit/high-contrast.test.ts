import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("a system in high contrast leaves every state to be seen", async () => {
  const page = await (await openProfile({ forcedColors: "active" })).newPage();
  await page.goto(componentPage("test/kit/high-contrast-page.tsx"));
  const rows = page.locator("section");
  await rows.first().waitFor();

  const alike: (string | null)[] = [];
  for (const row of await rows.all()) {
    const [on, off] = await Promise.all((await row.locator("> div").all()).map((box) => box.screenshot()));
    if (on?.equals(off!)) alike.push(await row.getAttribute("aria-label"));
  }
  expect(await rows.count()).toBe(7);
  expect(alike).toEqual([]);

  const second = page.getByRole("menuitem", { name: "Delete" });
  const atRest = await second.screenshot();
  await page.keyboard.press("ArrowDown");
  await expect.poll(async () => atRest.equals(await second.screenshot())).toBe(false);
});
