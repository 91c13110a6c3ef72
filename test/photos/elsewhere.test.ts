import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

test("what another computer does shows in what is open here, as soon as one comes back", async () => {
  const { page, grid } = await openPhotos(300);
  const tiles = grid.locator("[data-timeline-index]");
  const pathOf = async (place: number) =>
    (await grid
      .locator(`[data-timeline-index='${place}'] [data-photo-selectable]`)
      .getAttribute("data-photo-selectable")) ?? "";
  const [first, second, third] = [await pathOf(0), await pathOf(1), await pathOf(2)];
  const asking = page.waitForRequest("**/api/v1/media/favorites");
  await page.getByRole("tab", { name: "Albums" }).click();
  const request = await asked(asking);
  const elsewhere = async (method: string, address: string, data: object) => {
    const answer = await page.request.fetch(request.url.replace("media/favorites", address), {
      method,
      headers: request.headers,
      data,
    });
    expect(answer.status()).toBe(200);
    await answer.body();
  };
  const comeBack = () => page.evaluate(() => void window.dispatchEvent(new Event("focus")));
  const trash = (path: string) =>
    elsewhere("DELETE", "file/delete", { paths: [path], delete_mod: 1, behavior: "trash" });

  await page.getByRole("button", { name: /^Favourites/ }).click();
  await page.getByRole("heading", { name: "Favourites" }).waitFor();
  const before = await tiles.count();
  for (const path of [first, third]) await elsewhere("PUT", "media/favorites", { path, type: "image", favorite: true });
  await comeBack();
  await expect.poll(() => tiles.count()).toBe(before + 2);
  // Whoever takes a mark off while looking at the photo can give it back.
  await grid.locator("[data-timeline-index='0'] [data-photo-cover]").click();
  const title = page.getByRole("dialog").getByRole("heading", { level: 2 }).first();
  const shown = await title.textContent();
  const listed = () => page.locator("[data-timeline-index]").count();
  // Its keys are heard.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("SECTION");
  await page.keyboard.press("f");
  await expect.poll(listed).toBe(before + 1);
  expect(await title.textContent()).toBe(shown);
  await page.keyboard.press("f");
  await expect.poll(listed).toBe(before + 2);
  await page.keyboard.press("Escape");

  await trash(second);
  await page.getByRole("button", { name: "Back to the albums" }).click();
  await page.getByRole("button", { name: /^Recently deleted/ }).click();
  await expect.poll(() => tiles.count()).toBe(1);
  await trash(third);
  await comeBack();
  await expect.poll(() => tiles.count()).toBe(2);

  await page.getByRole("button", { name: "Back to the albums" }).click();
  const reading = page.waitForRequest(/\/album\/\d+\/items/);
  await page.getByRole("button", { name: /^For the kitchen/ }).click();
  const [, album = ""] = /(album\/\d+)/.exec((await reading).url()) ?? [];
  await page.getByRole("heading", { name: "For the kitchen" }).waitFor();
  await elsewhere("DELETE", album, {});
  await comeBack();
  await page.getByText("This album no longer exists").waitFor();
});

/** By which address and in whose name the page asks its device. */
async function asked(asking: ReturnType<import("playwright-core").Page["waitForRequest"]>) {
  const request = await asking;
  const { authorization = "" } = await request.allHeaders();
  return { url: request.url(), headers: { authorization } };
}
