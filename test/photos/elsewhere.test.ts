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
  await elsewhere("PUT", "media/favorites", { path: first, type: "image", favorite: true });
  await comeBack();
  await expect.poll(() => tiles.count()).toBe(before + 1);

  await trash(second);
  await page.getByRole("button", { name: "Back to the albums" }).click();
  await page.getByRole("button", { name: /^Recently deleted/ }).click();
  await expect.poll(() => tiles.count()).toBe(1);
  await trash(third);
  await comeBack();
  await expect.poll(() => tiles.count()).toBe(2);
});

/** By which address and in whose name the page asks its device. */
async function asked(asking: ReturnType<import("playwright-core").Page["waitForRequest"]>) {
  const request = await asking;
  const { authorization = "" } = await request.allHeaders();
  return { url: request.url(), headers: { authorization } };
}
