import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

test("whatever is added goes where its kind is kept, and taken names are asked about folder by folder", async () => {
  const { page, folder } = await openPhotos(30);
  const there = (dir: string) => {
    const path = join(folder, "data/user", dir);
    return existsSync(path) ? readdirSync(path).toSorted() : [];
  };
  const file = (name: string, mimeType = "") => ({ name, mimeType, buffer: Buffer.from(name) });
  const add = page.getByRole("button", { name: "Add photos from this computer" });
  const choosing = page.waitForEvent("filechooser");
  await add.click();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^Files/ })
    .click();
  await (await choosing).setFiles([file("Boat.png"), file("Waltz.mp3"), file("Bill.pdf"), file("Swim.mov")]);
  await expect
    .poll(() =>
      ["Photos", "Music", "Documents", "Videos"].map((dir) => there(dir).filter((name) => /^[BWS]/.test(name))),
    )
    .toEqual([["Boat.png"], ["Waltz.mp3"], ["Bill.pdf"], ["Swim.mov"]]);
  await page.getByText(/^2 items that aren’t photos or videos go to .*Music.*Documents/).waitFor();

  const dropped = await page.evaluateHandle(() => {
    const data = new DataTransfer();
    for (const name of ["Waltz.mp3", "Bill.pdf", "Letter.txt"]) data.items.add(new File([name], name));
    return data;
  });
  const photos = page.getByRole("region", { name: "Photos" });
  // What is there already can't be dropped there.
  const isDragged = (image: Element) =>
    image.dispatchEvent(new DragEvent("dragstart", { bubbles: true, cancelable: true }));
  await expect.poll(() => photos.locator("img").first().evaluate(isDragged)).toBe(false);
  await photos.dispatchEvent("dragover", { dataTransfer: dropped });
  await photos.dispatchEvent("drop", { dataTransfer: dropped });
  const question = page.getByRole("alertdialog", { name: "1 name is already taken" });
  await question.waitFor();
  // Nothing of one folder goes on with the answer for another.
  const first = (await question.getByText("Waltz.mp3").count()) > 0 ? "Music" : "Documents";
  await question.getByRole("button", { name: "Keep both" }).click();
  await question.getByText(first === "Music" ? "Bill.pdf" : "Waltz.mp3").waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  await expect.poll(() => there(first).length).toBe(first === "Music" ? 2 : 3);
  expect(there(first === "Music" ? "Documents" : "Music")).toHaveLength(1);
});
