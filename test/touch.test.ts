import { expect, test } from "vitest";
import { openProfile } from "./support/pages.ts";
import { openSignedIn } from "./support/open-signed-in.ts";
import { homeForTest } from "./support/simulated-home.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

test("on a phone files have names, an upload is listed, and Back closes what lies on top", async () => {
  const scenario = { name: "phone", agents: [{ id: "main", name: "Tolv", isMain: true }], turns: [] };
  const home = await homeForTest({ pages: "out/pages", port: 0, keep: temporaryFolder(), scenario, pictures: 3 });
  const page = await (await openProfile({ baseURL: home.ready.url ?? "", ...PHONE })).newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  const tap = (name: string) => page.getByRole("button", { name, exact: true }).first().tap();

  await tap("More");
  await tap("Files");
  const folder = page.getByRole("row", { name: "Photos", exact: true }).getByText("Photos");
  await expect.poll(async () => (await folder.boundingBox())?.width).toBeGreaterThan(30);
  const chooser = page.waitForEvent("filechooser");
  await tap("Add");
  await page
    .getByRole("menuitem", { name: /upload/i })
    .first()
    .tap();
  await (await chooser).setFiles({ name: "Letter.txt", mimeType: "text/plain", buffer: Buffer.from("Dear Ann") });
  await page.getByRole("row", { name: "Letter.txt", exact: true }).waitFor();
  await tap("Show sidebar");
  await page
    .getByRole("button", { name: /transfers/i })
    .first()
    .tap();
  const transfers = page.getByRole("dialog", { name: "Transfers" });
  await transfers.getByText("Letter.txt").first().waitFor();

  // First the dialog, then the sidebar, which covers the page here, and only then the page.
  await page.goBack();
  await transfers.waitFor({ state: "hidden" });
  expect(page.url()).toContain("/workspace/files");
  await page.goBack();
  await page.getByRole("button", { name: "Show sidebar" }).waitFor();
  expect(page.url()).toContain("/workspace/files");

  await tap("Photos");
  await page.locator("[data-photo-cover]").first().tap();
  const close = page.getByRole("button", { name: "Close", exact: true });
  await expect.poll(async () => (await close.boundingBox())?.x).toBeLessThan(370);
  await page.goBack();
  await close.waitFor({ state: "hidden" });
  expect(page.url()).toContain("/workspace/photos");
  await page.goBack();
  await expect.poll(() => page.url()).toContain("/workspace/files");
});
