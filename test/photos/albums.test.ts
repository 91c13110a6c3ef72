import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";
import { expectAccessible } from "../support/accessible.ts";
import { restingPlace } from "../support/at-rest.ts";

test("a choice becomes an album; only what was missing is added; names, covers and members can change", async () => {
  const { page, grid } = await openPhotos(1200);
  const bar = page.getByRole("toolbar");
  const tiles = grid.locator("[data-timeline-index]");
  const choose = async (from: number, to: number) => {
    const box = (place: number) =>
      restingPlace(tiles.locator(`xpath=self::*[@data-timeline-index="${place}"]`).first());
    const [first, last] = [await box(from), await box(to)];
    await page.mouse.move(first.x + 60, first.y + 60);
    await page.mouse.down();
    await page.mouse.move(last.x + 60, last.y + 60, { steps: 4 });
    await page.mouse.up();
    await bar.getByText(`${to - from + 1} selected`).waitFor();
    await bar.getByRole("button", { name: "Add to album" }).click();
  };

  await choose(0, 2);
  await page.getByRole("button", { name: "New album" }).click();
  const name = page.getByRole("textbox", { name: "Name" });
  await name.fill("For the kitchen");
  await page.keyboard.press("Enter");
  await page.getByText("already have an album with this name").waitFor();
  await name.fill("Boats");
  await page.keyboard.press("Enter");
  await page.getByText("3 added to the album").waitFor();
  await page.getByRole("toolbar", { includeHidden: true }).waitFor({ state: "detached" });

  await choose(1, 3);
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^Boats/ })
    .click();
  await page.getByText("1 added to the album").waitFor();

  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^Everything of 2022/ }).waitFor();
  await page.getByRole("button", { name: /^Boats/ }).click();
  await expect.poll(() => tiles.count()).toBe(4);
  await page.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("menuitem", { name: "From your library" }).click();
  const picker = page.getByRole("dialog", { name: "Add photos to" });
  await expect.poll(() => picker.getByText("Added", { exact: true }).count()).toBe(4);
  await picker.locator("[data-timeline-index='4']").click();
  await picker.locator("[data-timeline-index='5']").click();
  await picker.getByRole("button", { name: "Add to album" }).click();
  await page.getByText("2 added to the album").waitFor();
  await expect.poll(() => tiles.count()).toBe(6);
  await tiles.last().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Remove from album" }).click();
  await expect.poll(() => tiles.count()).toBe(5);

  await page.getByRole("button", { name: "More actions for this album" }).click();
  await page.getByRole("menuitem", { name: "Rename album" }).click();
  await name.fill("Small boats");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Small boats" }).waitFor();
  await page.getByRole("button", { name: "More actions for this album" }).click();
  await page.getByRole("menuitem", { name: "Choose cover" }).click();
  await page.getByRole("dialog", { name: "Choose cover" }).locator("[data-timeline-index='1']").click();
  await page.getByText("Album cover changed").waitFor();
  await page.getByRole("button", { name: "More actions for this album" }).click();
  await page.getByRole("menuitem", { name: "Delete album" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete album" }).click();
  await page.getByRole("button", { name: /^Everything of 2022/ }).waitFor();
  await expect.poll(() => page.getByRole("button", { name: /boats/i }).count()).toBe(0);

  // Who has made an album stands on its page, where one press adds something to it.
  await page.getByRole("button", { name: "New album" }).click();
  await name.fill("Attic");
  await page.keyboard.press("Enter");
  await page.getByText("Nothing in here yet").waitFor();
  await page.getByRole("button", { name: "Add photos" }).waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.hasAttribute("data-photo-detail"));
  await expect.poll(focused).toBe(true);
  await page.getByRole("button", { name: "Back to the albums" }).click();
  await page.getByRole("button", { name: /^Attic/ }).waitFor();
  await expectAccessible(page);
});

test("photos of this computer land in the album; what is thrown away comes back from the bin", async () => {
  const { page, grid } = await openPhotos(300);
  const tiles = grid.locator("[data-timeline-index]");
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^For the kitchen/ }).click();
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("menuitem", { name: "From this computer" }).click();
  const file = (name: string, buffer: Buffer, mimeType = "image/png") => ({ name, mimeType, buffer });
  const [picture, words] = [Buffer.from("89504e470d0a1a0a0000000d49484452", "hex"), Buffer.from("salt, flour")];
  await (
    await choosing
  ).setFiles([
    file("soup.png", picture),
    file("list.txt", words, "text/plain"),
    file("list.png", words),
    file("bread.png", picture),
  ]);
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("listitem").filter({ hasText: "list.png" }).getByText("Only photos and videos").waitFor();
  await dialog.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => tiles.count()).toBe(2);
  await page.getByText("2 photos").waitFor();
  await page.getByRole("button", { name: /^Transfers/ }).click();
  await page
    .getByRole("dialog", { name: "Transfers" })
    .getByRole("option", { name: /^soup\.png/ })
    .waitFor();
  await page.keyboard.press("Escape");

  await grid.locator("[data-photo-selectable$='soup.png']").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Move to recycle bin" }).click();
  await page.getByRole("button", { name: "Back to the albums" }).click();
  await page.getByRole("button", { name: /^Recently deleted/ }).click();
  // It shows what it was, and only that can be looked at: its place on the device is empty.
  await page.getByRole("button", { name: "soup.png", exact: true }).waitFor();
  await page.getByRole("button", { name: "Restore all" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Restore" }).click();
  await page.getByText("1 item restored").waitFor();
  await page.getByText("The recycle bin is empty").waitFor();

  await page.getByRole("button", { name: "Back to the albums" }).click();
  await page.getByRole("tab", { name: "All" }).click();
  await grid.locator("[data-photo-selectable$='soup.png']").waitFor();

  // An album can get its pictures while it is being made.
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: "New album" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("Bread");
  await page.getByRole("button", { name: "Choose photos" }).click();
  const picker = page.getByRole("dialog", { name: "Choose photos" });
  await picker.locator("[data-timeline-index='1']").click();
  await picker.locator("[data-timeline-index='2']").click();
  await picker.getByRole("button", { name: "Add these" }).click();
  await page.getByRole("button", { name: "2 selected" }).waitFor();
  await page.mouse.click(20, 400);
  await page
    .getByRole("alertdialog", { name: "Close without saving?" })
    .getByRole("button", { name: "Cancel" })
    .click();
  await page.getByRole("button", { name: "Create album" }).click();
  await page.getByText("Album “⁨Bread⁩” created").waitFor();
  await expect.poll(() => tiles.count()).toBe(2);

  // After a restart the albums stand there before the device has told them.
  await page.route("**/api/v1/album", () => {});
  await page.reload();
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^Bread\s*2 photos/ }).waitFor();
});
