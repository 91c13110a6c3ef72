import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

test("an album of 5,000 pictures agrees with the device, whatever is taken out, added and deleted", async () => {
  const { page, grid } = await openPhotos(16_000);
  const bar = page.getByRole("toolbar");
  const title = page.getByRole("dialog").getByRole("heading", { level: 2 }).first();
  const tile = (place: number) => grid.locator(`[data-timeline-index='${place}']`);
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^Everything of 2022/ }).click();
  await page.getByText("5,000 photos").waitFor();
  await tile(0).waitFor();

  // The list can still begin anew at its top.
  const goToEnd = async () => {
    await grid.evaluate((element) => (element.scrollTop = element.scrollHeight));
    return tile(4999).count();
  };
  await expect.poll(goToEnd).toBe(1);
  await tile(4999).hover();
  const last = await tile(4999).locator("[data-photo-cover]").getAttribute("aria-label");
  await tile(4999).getByRole("button", { name: "Select" }).click();
  for (const place of [4998, 4997]) await tile(place).click();
  await bar.getByRole("button", { name: "Remove from album" }).click();
  await page.getByText("4,997 photos").waitFor();
  await expect.poll(() => tile(4997).count()).toBe(0);
  await expect.poll(() => grid.getByRole("button", { name: last ?? "", exact: true }).count()).toBe(0);

  await page.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("menuitem", { name: "From your library" }).click();
  const picker = page.getByRole("dialog", { name: "Add photos to" });
  for (const place of [0, 1]) await picker.locator(`[data-timeline-index='${place}']`).click();
  await picker.getByRole("button", { name: "Add to album" }).click();
  await picker.waitFor({ state: "detached" });
  await page.getByText("4,999 photos").waitFor();

  // Who goes on while the device deletes isn't thrown back by its answer.
  await grid.evaluate((element) => (element.scrollTop = 0));
  await tile(11).locator("[data-photo-cover]").waitFor();
  const names = await grid
    .locator("[data-photo-cover]")
    .evaluateAll((covers) => covers.slice(0, 12).map((cover) => cover.getAttribute("aria-label") ?? ""));
  await tile(0).click();
  for (const at of [0, 2, 4, 6, 8]) {
    await title.getByText(names[at] ?? "").waitFor();
    const answer = Promise.withResolvers<void>();
    await page.route("**/api/v1/file/delete", async (route) => {
      await answer.promise;
      await route.continue();
    });
    await page.keyboard.press("Delete");
    await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
    await page.locator("section:focus").waitFor();
    const answered = page.waitForResponse("**/api/v1/file/delete");
    await page.keyboard.press("ArrowRight");
    await page.keyboard.press("ArrowRight");
    await title.getByText(names[at + 2] ?? "").waitFor();
    answer.resolve();
    await answered;
    await page.unroute("**/api/v1/file/delete");
  }
  await title.getByText(names[10] ?? "").waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("4,994 photos").waitFor();
  await grid.locator("[data-photo-cover]").first().focus();
  await page.keyboard.press("Control+a");
  await bar.getByText("4,994 selected").waitFor();
  await page.keyboard.press("Escape");

  // The window's way back leads through the albums, and not out of the photos.
  await page.goBack();
  await page.getByRole("button", { name: /^Everything of 2022\s*4,994 photos/ }).waitFor();
  await page.goBack();
  await tile(0).waitFor();
});

test("pictures are one stop of the keyboard, and each day stands above its own", async () => {
  const { page, grid } = await openPhotos(3000);
  const label = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? "");
  const place = () =>
    page.evaluate(() =>
      Number(document.activeElement?.closest<HTMLElement>("[data-timeline-index]")?.dataset["timelineIndex"]),
    );
  await page.getByRole("button", { name: "Add photos from this computer" }).focus();
  await page.keyboard.press("Tab");
  await expect.poll(place).toBe(0);
  await page.keyboard.press("Tab");
  await expect.poll(() => grid.evaluate((element) => element.contains(document.activeElement))).toBe(false);
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("ArrowRight");
  await expect.poll(place).toBe(1);
  await page.keyboard.press("ArrowUp");
  await expect.poll(label).toMatch(/^Select: /);
  await page.keyboard.press("ArrowDown");
  await expect.poll(place).toBe(1);
  await page.keyboard.press("End");
  await expect.poll(place).toBe(2999);
  await page.keyboard.press("Home");
  await expect.poll(place).toBe(0);
  await page.keyboard.press("Space");
  await page.getByText("1 selected").waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Zoom in" }).waitFor();
  await page.keyboard.press("Escape");

  const order = await grid.evaluate((element) =>
    [...element.querySelectorAll<HTMLElement>("[data-heading-of], [data-timeline-index]")].map(({ dataset }) =>
      dataset["headingOf"] === undefined ? Number(dataset["timelineIndex"]) : Number(dataset["headingOf"]) - 0.5,
    ),
  );
  expect(order).toEqual(order.toSorted((a, b) => a - b));
});
