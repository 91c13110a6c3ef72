import { cp, mkdir, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { expectAccessible } from "../support/accessible.ts";
import { restingPlace } from "../support/at-rest.ts";
import { PHONE_PHOTO } from "../support/phone-photo.ts";
import { openPhotos } from "./open-photos.ts";

test("a photo of a phone shows without the device's copy; the one in view goes into albums and folders, and leads to those like it", async () => {
  const { page, grid, folder } = await openPhotos(1000);
  for (const name of ["Photos", "Videos"]) await mkdir(`${folder}/data/user/${name}`, { recursive: true });
  await writeFile(`${folder}/data/user/Photos/phone.heic`, PHONE_PHOTO);
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await grid.getByRole("button", { name: "phone.heic", exact: true }).click();
  const colours = () =>
    page.evaluate(() => {
      const image = document.querySelector<HTMLImageElement>("img[alt='phone.heic']");
      const canvas = Object.assign(document.createElement("canvas"), { width: 2, height: 1 }).getContext("2d");
      if (!image?.naturalWidth || !canvas) return undefined;
      canvas.drawImage(image, 0, 0, 2, 1);
      const { data } = canvas.getImageData(0, 0, 2, 1);
      return [0, 4].map((at) => ((data[at] ?? 0) > (data[at + 2] ?? 0) ? "red" : "blue"));
    });
  await expect.poll(colours).toEqual(["red", "blue"]);

  const more = page.getByRole("button", { name: "More", exact: true });
  const choose = async (name: string) => {
    await more.click();
    await page.getByRole("menuitem", { name }).click();
  };
  await choose("Add to album");
  await page.getByRole("button", { name: /^For the kitchen/ }).click();
  await page.getByText("1 added to the album").waitFor();

  const title = page.getByRole("dialog").getByRole("heading", { level: 2 }).first();
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => title.textContent()).not.toContain("phone.heic");
  const shown = (await title.textContent()) ?? "";
  await choose("Find similar photos");
  const results = page.getByRole("dialog", { name: "Similar photos" });
  const found = results.locator("[data-photo-selectable]");
  await found.first().waitFor();
  const paths = await found.evaluateAll((tiles) =>
    tiles.map((tile) => (tile as HTMLElement).dataset["photoSelectable"]),
  );
  expect(new Set(paths).size).toBe(paths.length);
  expect(paths.filter((path) => shown.startsWith(path?.split("/").pop() ?? "-"))).toEqual([]);
  await page.keyboard.press("Escape");

  await choose("Move to a folder");
  await page.getByRole("treeitem", { name: "Videos" }).click();
  await page.getByRole("button", { name: "Move here" }).click();
  await expect.poll(() => title.textContent()).not.toBe(shown);
});

test("details tell what the camera has noted; words in a photo are marked and copied line by line", async () => {
  const { page, grid, folder } = await openPhotos(200);
  await cp("sim/device/seed-files/data/user/Photos/Recipes", `${folder}/data/user/Photos`, { recursive: true });
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await grid.getByRole("button", { name: "IMG_2214.jpg", exact: true }).click();
  await page.getByRole("button", { name: "Details" }).click();
  const details = page.getByRole("complementary", { name: "Details" });
  await details.getByRole("button", { name: "Camera and lens" }).click();
  for (const fact of ["2026-10-04 15:12:40", /^1280 × 960 · 8\d KB$/, "Alder 5 Mini", "f/2.2", "1/250 s"])
    await details.getByText(fact, { exact: true }).waitFor();

  await page.getByRole("button", { name: "Select text" }).click();
  await page.getByRole("button", { name: "Zoom in" }).click();
  const words = page.locator("[data-photo-text] span");
  const [from, to] = [await restingPlace(words.nth(1)), await restingPlace(words.nth(2))];
  await page.mouse.move(from.x + 2, from.y + from.height / 2);
  await page.mouse.down();
  await page.mouse.move(to.x + to.width - 1, to.y + to.height / 2, { steps: 5 });
  await page.mouse.up();
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toBe("4 sour apples\n200 g butter, very soft");
  // Enlarged, it is looked at by key, too.
  await page.keyboard.press("ArrowRight");
  const picture = page.locator("[data-photo-stage] > div").first();
  await expect.poll(() => picture.getAttribute("style")).toContain("translate(-80px");
  // At its edge the key leads on.
  const shown = page.getByRole("region", { name: "IMG_2214.jpg" });
  await expect.poll(() => page.keyboard.press("ArrowRight").then(() => shown.count())).toBe(0);

  // A list that tells no sizes.
  await page.keyboard.press("Escape");
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^Travel/ }).click();
  await grid.locator("[data-timeline-index='0']").click();
  await page.getByRole("button", { name: "Details" }).click();
  await details.getByText(/ × \d+ · \d+ KB$/).waitFor();
  await expectAccessible(page);
});
