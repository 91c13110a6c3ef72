import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

const LINKS = "/api/v1/file/voice/identity-links";

test("people are named, put together and parted, with the device's own counts; a voice takes the name, too", async () => {
  const { page, grid, home } = await openPhotos(3000);
  const dialog = page.getByRole("dialog");
  const card = (name: string | RegExp) => page.getByRole("button", { name });
  const countOf = async (name: RegExp) =>
    Number(/[\d,]+$/.exec((await card(name).first().textContent()) ?? "")?.[0].replace(",", ""));
  const head = page.getByRole("heading", { level: 2 });
  await page.getByRole("tab", { name: "Albums" }).click();
  const [ruth, stranger] = [await countOf(/^Grandma Ruth/), await countOf(/^Who is this/)];
  expect(ruth).toBeGreaterThan(100);

  // Somebody without a name gets one, but nobody else can be the user.
  await card(/^Who is this/)
    .first()
    .click();
  await card("Edit name").click();
  await dialog.getByRole("textbox", { name: "Name" }).fill("Jun");
  await dialog.getByRole("button", { name: /How you know them/ }).click();
  await page.getByRole("option", { name: "Me", exact: true }).click();
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText("Someone else is already marked as you").waitFor();
  await dialog.getByRole("button", { name: /How you know them/ }).click();
  await page.getByRole("option", { name: "Friend" }).click();
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText(`Friend · ${stranger} photos`).waitFor();
  await head.getByText("Jun", { exact: true }).waitFor();

  // One picture is of somebody else.
  await grid.locator("[data-timeline-index='0']").click({ button: "right" });
  await page.getByRole("menuitem", { name: "This is someone else" }).click();
  await dialog.getByRole("button", { name: /^Theo/ }).click();
  await page.getByText("1 photo was moved").waitFor();
  await page.getByText(`Friend · ${stranger - 1} photos`).waitFor();

  // And all of them are of somebody whom the device knew already.
  await card(/^More actions for .*Jun/).click();
  await page.getByRole("menuitem", { name: "This is someone I already know" }).click();
  await dialog.getByRole("button", { name: /^Grandma Ruth/ }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Merge" }).click();
  await page.getByText(`Grandmother · ${(ruth + stranger - 1).toLocaleString("en")} photos`).waitFor();

  // Face and voice have one name. One that was changed elsewhere isn't written over.
  const rename = async (name: string) => {
    await card("Edit name").click();
    await dialog.getByRole("textbox", { name: "Name" }).fill(name);
    await dialog.getByRole("button", { name: "Save" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Rename both" }).click();
  };
  await page.getByText("known from 7 meetings").waitFor();
  await rename("Ruth");
  await head.getByText("Ruth", { exact: true }).waitFor();
  const device = home.devices[0];
  device?.fail(`PATCH ${LINKS}`, { status: 409, json: { code: 97_030, msg: "the link has changed" } });
  await rename("Ruthie");
  await page.getByText("has changed in the meantime").waitFor();
  await dialog.getByRole("button", { name: "Cancel" }).click();
  await head.getByText("Ruth", { exact: true }).waitFor();

  // Hidden people are found again.
  await card(/^More actions for .*Ruth/).click();
  await page.getByRole("menuitem", { name: "Hide" }).click();
  await card("Back to people and pets").click();
  await card(/^Theo/).waitFor();
  await expect.poll(() => card(/^Ruth/).count()).toBe(0);
  await card("Show hidden").click();
  await card(/^Ruth/).click();
  await card(/^More actions for .*Ruth/).click();
  await page.getByRole("menuitem", { name: "Show again" }).click();
  await card("Back to people and pets").click();
  await card(/^Ruth/).waitFor();
});
