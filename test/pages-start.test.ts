import { expect, test } from "vitest";
import { openProfile } from "./support/pages.ts";

test("the pages start in a plain browser", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto("/");
  await page.getByRole("heading", { name: "Morvane Tolv" }).waitFor();
  expect(await page.evaluate(() => "desktop" in window)).toBe(false);
});
