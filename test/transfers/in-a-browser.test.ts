import { expect, test } from "vitest";
import { openSignedIn } from "#test/support/open-signed-in.ts";
import { openProfile } from "#test/support/pages.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const UPLOAD = "POST /api/v1/file/upload";

test("what a browser uploads is cancelled, tried again and asked about like any transfer", async () => {
  const scenario = { name: "uploads", agents: [{ id: "main", name: "Tolv", isMain: true }], turns: [] };
  const home = await homeForTest({ pages: "out/pages", port: 0, keep: temporaryFolder(), scenario, pictures: 1 });
  const [device] = home.devices;
  const page = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  const open = (address: string) => page.evaluate((hash) => void (location.hash = hash), `#/workspace/${address}`);
  const add = async (name: string) => {
    const choosing = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: "Add", exact: true }).click();
    await page.getByRole("menuitem", { name: "Upload files" }).click();
    await (await choosing).setFiles({ name, mimeType: "text/plain", buffer: Buffer.from(name) });
  };
  const transfers = page.getByRole("dialog", { name: "Transfers" });
  const show = async () => {
    await page.getByRole("button", { name: /^Transfers/ }).click();
    await transfers.waitFor();
  };
  const act = (file: string, name: string) =>
    transfers.getByRole("region", { name: file }).getByRole("button", { name, exact: true }).click();

  await open("files/all");
  device?.fail(UPLOAD, { hold: "the first" });
  await add("Letter.txt");
  await home.world.holds.held("the first");
  await show();
  await transfers.getByRole("option", { name: /^Letter\.txt/ }).click();
  // Who leaves now would lose it.
  const asked = page.waitForEvent("dialog");
  const leaving = page.evaluate(() => location.reload());
  const question = await asked;
  expect(question.type()).toBe("beforeunload");
  await question.dismiss();
  await leaving;
  await act("Letter.txt", "Cancel transfer");
  await transfers.getByRole("option", { name: /^Letter\.txt.*Cancelled/ }).waitFor();
  home.world.holds.release("the first");

  device?.fail(UPLOAD, { status: 507, json: { code: 507, message: "full" } });
  await page.keyboard.press("Escape");
  await add("Offer.txt");
  await show();
  // Enlarged to 200 %, there is room for either the list or one transfer.
  await page.setViewportSize({ width: 640, height: 360 });
  const atKeyboard = () => page.evaluate(() => document.activeElement?.textContent);
  await transfers.getByRole("option", { name: /^Offer\.txt/ }).press("ArrowDown");
  await expect.poll(atKeyboard).toMatch(/^Letter\.txt/);
  await page.keyboard.press("Enter");
  await transfers.getByRole("region", { name: "Letter.txt" }).waitFor();
  await transfers.getByRole("button", { name: "All transfers" }).press("Enter");
  await expect.poll(atKeyboard).toMatch(/^Letter\.txt/);
  await transfers.getByRole("option", { name: /^Offer\.txt/ }).click();
  await transfers.getByRole("heading", { name: "Offer.txt" }).hover();
  await page.mouse.wheel(0, 500);
  const failed = transfers.getByRole("group", { name: "1 file" }).getByText("Offer.txt");
  await expect.poll(async () => (await failed.boundingBox())?.y).toBeLessThan(300);
  await page.setViewportSize({ width: 1280, height: 720 });
  await act("Offer.txt", "Try again");
  await page.keyboard.press("Escape");
  await page.getByRole("row", { name: "Offer.txt", exact: true }).waitFor();

  // Whoever leaves all the same hears afterwards what has to be chosen again.
  device?.fail(UPLOAD, { hold: "the last" });
  await add("Plan.txt");
  await home.world.holds.held("the last");
  page.on("dialog", (dialog) => void dialog.accept());
  await page.reload();
  home.world.holds.release("the last");
  await show();
  await transfers.getByRole("option", { name: /^Plan\.txt.*Choose again: Plan\.txt/ }).waitFor();
  await act("Plan.txt", "Remove from list");
  await transfers.getByText("Nothing uploaded yet").waitFor();
});
