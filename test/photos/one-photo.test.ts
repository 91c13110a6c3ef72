import { mkdir, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

/** As phones write them: the left half is red, the right one blue. */
const PHONE_PHOTO = [
  "AAAAHGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZgAAAa1tZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAAAA5waXRtAA",
  "AAAAACAAAAEGlkYXQAAAAAAEAAMAAAADhpbG9jAQAAAERAAAIAAQAAAAAAAAHRAAEAAAAAAAAAUgACAAEAAAAAAAAAAQAAAAAAAAAIAAAAOGlp",
  "bmYAAAAAAAIAAAAVaW5mZQIAAAEAAQAAaHZjMQAAAAAVaW5mZQIAAAAAAgAAZ3JpZAAAAADYaXBycAAAALZpcGNvAAAAdmh2Y0MBA3AAAAAAAA",
  "AAAAAe8AD8/fj4AAAPAyAAAQAYQAEMAf//A3AAAAMAkAAAAwAAAwAeugJAIQABACpCAQEDcAAAAwCQAAADAAADAB6gIIEFlurkprm4EBAwIAAA",
  "AwAgAAADACEiAAEABkQBwXPAiQAAABRpc3BlAAAAAAAAAEAAAABAAAAAFGlzcGUAAAAAAAAAQAAAADAAAAAQcGl4aQAAAAADCAgIAAAAGmlwbW",
  "EAAAAAAAAAAgABAoECAAICA4QAAAAaaXJlZgAAAAAAAAAOZGltZwACAAEAAQAAAFptZGF0AAAATigBrxOA9SeBP//QFR/+8jnh+QHsxP/6/SqP",
  "6ECX/5jDHbgMadPZ88g5+n5ZKFWoQ7B1guKO9qJK6HgXb2CJyJOirRjIVA0I+ujIFtCduA==",
].join("");

test("a photo of a phone shows without the device's copy; the one in view goes into albums and folders, and leads to those like it", async () => {
  const { page, grid, folder } = await openPhotos(1000);
  page.setDefaultTimeout(20_000);
  for (const name of ["Photos", "Videos"]) await mkdir(`${folder}/data/user/${name}`, { recursive: true });
  await writeFile(`${folder}/data/user/Photos/phone.heic`, Buffer.from(PHONE_PHOTO, "base64"));
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await grid.getByRole("button", { name: "phone.heic" }).click();
  const colours = () =>
    page.evaluate(() => {
      const image = document.querySelector<HTMLImageElement>("img[alt='phone.heic']");
      const canvas = Object.assign(document.createElement("canvas"), { width: 2, height: 1 }).getContext("2d");
      if (!image?.naturalWidth || !canvas) return undefined;
      canvas.drawImage(image, 0, 0, 2, 1);
      const { data } = canvas.getImageData(0, 0, 2, 1);
      return [0, 4].map((at) => ((data[at] ?? 0) > (data[at + 2] ?? 0) ? "red" : "blue"));
    });
  await expect.poll(colours, { timeout: 20_000 }).toEqual(["red", "blue"]);

  const more = page.getByRole("button", { name: "More", exact: true });
  const choose = async (name: string) => {
    await more.click();
    await page.getByRole("menuitem", { name }).click();
  };
  await choose("Add to album");
  await page.getByRole("button", { name: /^For the kitchen/ }).click();
  await page.getByText("1 added to the album").waitFor();

  await page.keyboard.press("ArrowRight");
  const title = page.getByRole("dialog").getByRole("heading", { level: 2 }).first();
  const shown = (await title.textContent()) ?? "";
  await choose("Find photos that look like it");
  const results = page.getByRole("dialog", { name: "Photos that look like it" });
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
