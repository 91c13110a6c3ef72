import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("a long name leaves its value room, and a long notice the page", async () => {
  const page = await (await openProfile({ viewport: { width: 1024, height: 700 } })).newPage();
  await page.goto(componentPage("test/kit/high-contrast-page.tsx"));
  await page.getByRole("button", { name: "Tell" }).click();
  for (const part of [page.getByTestId("row"), page.locator("[data-sonner-toast]")]) {
    await part.waitFor();
    expect((await part.boundingBox())?.height).toBeLessThan(350);
  }
});
