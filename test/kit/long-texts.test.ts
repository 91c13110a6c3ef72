import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("a long name leaves its value room, a long notice the page, and a crash's long address is all there", async () => {
  const page = await (await openProfile({ viewport: { width: 1024, height: 700 } })).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.getByRole("button", { name: "Tell" }).click();
  for (const part of [page.getByTestId("row"), page.locator("[data-sonner-toast]")]) {
    await part.waitFor();
    expect((await part.boundingBox())?.height).toBeLessThan(350);
  }
  expect(await page.locator("pre").evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0);
});
