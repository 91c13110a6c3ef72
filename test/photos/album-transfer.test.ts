import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");

test("in the application films play under the pointer, and photos go into their album though one leaves it", async () => {
  const { page } = await signedInApplication({ pictures: 200, keep: temporaryFolder() });
  const here = temporaryFolder();
  for (const name of ["soup.png", "bread.png"]) await writeFile(join(here, name), PNG);
  await writeFile(join(here, "notes.png"), "soup, bread");
  await page.evaluate(() => (location.hash = "#/workspace/photos"));
  const film = page.locator("[data-photo-selectable$='.mp4']").first();
  await film.hover();
  await expect
    .poll(() => film.locator("video").evaluate((video: HTMLVideoElement) => video.currentTime))
    .toBeGreaterThan(0);
  await page.getByRole("tab", { name: "Albums" }).click();
  const album = page.getByRole("button", { name: /^For the kitchen/ });
  await album.click();
  await page.getByRole("button", { name: "Add photos", exact: true }).waitFor();
  const chromium = await page.context().newCDPSession(page);
  const choose = async (...names: string[]) => {
    // Only so files have a place on this computer.
    const expression = `[...document.querySelectorAll("input[type=file][accept^=image]")].at(-1)`;
    const { result } = await chromium.send("Runtime.evaluate", { expression });
    const files = names.map((name) => join(here, name));
    await chromium.send("DOM.setFileInputFiles", { files, objectId: result.objectId! });
  };
  await choose("notes.png");
  await page.getByText("Only photos and videos can be added here").first().waitFor();
  await choose("soup.png", "bread.png");
  await page.getByRole("button", { name: "Back to the albums" }).click();
  await expect
    .poll(async () => {
      await page.getByRole("tab", { name: "All" }).click();
      await page.getByRole("tab", { name: "Albums" }).click();
      await album.waitFor();
      return album.textContent();
    })
    .toContain("2 photos");
});
