import { expect, test } from "vitest";
import { restingPlace } from "#test/support/at-rest.ts";
import { componentPage, openProfile } from "#test/support/pages.ts";

test("long texts leave room for what is beside them, and can be read whole", async () => {
  const page = await (await openProfile({ viewport: { width: 1024, height: 700 } })).newPage();
  await page.goto(componentPage("test/kit/long-texts-page.tsx"));
  await page.getByRole("button", { name: "Tell" }).click();
  for (const part of [page.getByTestId("row"), page.locator("[data-sonner-toast]")]) {
    expect((await restingPlace(part)).height).toBeLessThan(350);
  }
  expect(await page.locator("pre").evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0);

  await page.getByRole("button", { name: "Ask" }).click();
  const text = await restingPlace(page.getByRole("dialog", { name: "Question" }).getByText("as long as"));
  const answer = await restingPlace(page.getByRole("button", { name: "Yes" }));
  expect(answer.y - text.y - text.height).toBeGreaterThan(8);
});
