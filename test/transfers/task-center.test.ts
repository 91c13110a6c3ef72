import { mkdir, readFile, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { givePath } from "#test/support/give-path.ts";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { deviceSession } from "#test/support/transfer-page.ts";

const MEGABYTE = 1024 * 1024;
const UPLOAD = "POST /api/v1/file/upload";

/** Somebody at work in the built application, who sends files of an empty folder to the first device. */
async function transferring() {
  const here = temporaryFolder();
  const { page, home } = await signedInApplication({ keep: temporaryFolder() });
  const device = home.devices[0]!;
  const session = await deviceSession(home);
  await expect.poll(() => page.evaluate(() => globalThis.desktop?.tasks !== undefined)).toBe(true);
  const upload = async (name: string, targetDir: string) => {
    await givePath(page, join(here, name));
    return page.evaluate((request) => globalThis.desktop!.tasks!.enqueueUpload!(request), {
      ...session,
      targetDir,
      files: [{ path: join(here, name), name, size: 0 }],
    });
  };
  const openCenter = async () => {
    await page.getByRole("button", { name: /^Transfers/ }).click();
    return page.getByRole("dialog", { name: "Transfers" });
  };
  return { here, page, home, device, upload, openCenter };
}

test("a failed upload says why in the task center, and goes on from there once that is mended", async () => {
  const { here, page, device, upload, openCenter } = await transferring();
  await writeFile(join(here, "Offer.pdf"), "an offer");
  await writeFile(join(here, "Letter.txt"), "a letter");
  await mkdir(join(device.files!, "data/user"), { recursive: true });
  await upload("Letter.txt", "/");
  await upload("Offer.pdf", "/data/user/Attic");
  const center = await openCenter();
  await center.getByRole("option", { name: "Offer.pdf The folder isn’t on your device any more" }).waitFor();
  // What was in view before it failed stays. For whoever comes later the newest failure is what they came for.
  await page.keyboard.press("Escape");
  await center.waitFor({ state: "detached" });
  await openCenter();
  const detail = center.getByRole("region", { name: "Offer.pdf" });
  // The folder is made anew.
  await detail.getByRole("button", { name: "Try again" }).press("Enter");
  await center.getByRole("option", { name: /^Offer\.pdf 8 B/ }).press("ArrowDown");
  await expect.poll(() => readFile(join(device.files!, "data/user/Attic/Offer.pdf"), "utf8")).toBe("an offer");
  await center.getByRole("region", { name: "Letter.txt" }).getByRole("button", { name: "Remove from list" }).click();
  await center.getByRole("button", { name: "Clear finished" }).click();
  await center.getByText("Nothing uploaded yet").waitFor();
  await page.keyboard.press("Escape");
  await center.waitFor({ state: "detached" });
});

test("whoever renames a folder into which files are moving is asked first", async () => {
  const { here, page, home, device, upload } = await transferring();
  await writeFile(join(here, "Fire.mov"), "a film");
  await mkdir(join(device.files!, "data/user/Attic"), { recursive: true });
  device.fail(UPLOAD, { hold: "sending" });
  await upload("Fire.mov", "/data/user/Attic");
  await home.world.holds.held("sending");
  await page.getByText("Library", { exact: true }).first().click();
  const folder = page.getByRole("treeitem", { name: "Attic" });
  const rename = async () => {
    await folder.click({ button: "right" });
    await page.getByRole("menuitem", { name: "Rename" }).click();
    await page.getByRole("treeitem").getByRole("textbox").fill("Loft");
    await page.keyboard.press("Enter");
  };
  await rename();
  const question = page.getByRole("alertdialog", { name: "Rename it now?" });
  await question.getByRole("button", { name: "Not yet" }).click();
  await question.waitFor({ state: "detached" });
  home.world.holds.release("sending");
  await expect
    .poll(() => readFile(join(device.files!, "data/user/Attic/Fire.mov"), "utf8").catch(() => ""))
    .toBe("a film");
  await page.getByRole("region", { name: "Transfers" }).waitFor({ state: "detached" });
  await rename();
  await page.getByRole("treeitem", { name: "Loft" }).waitFor();
});

test("of several files the center names the one that can't be sent, and leads to those that arrive", async () => {
  const { here, page, device, upload, openCenter } = await transferring();
  await mkdir(join(here, "Papers"));
  await writeFile(join(here, "Papers", "Letter.txt"), "a letter");
  await writeFile(join(here, "Papers", "what\\now.txt"), "a question");
  await mkdir(join(device.files!, "data/user"), { recursive: true });
  await upload("Papers", "/data/user");
  const center = await openCenter();
  await center.getByRole("option", { name: /^Papers .*what\\now\.txt.*: Its name can’t be used there/ }).waitFor();
  await expect
    .poll(() => readFile(join(device.files!, "data/user/Papers/Letter.txt"), "utf8").catch(() => ""))
    .toBe("a letter");
  await center.getByRole("button", { name: "Papers/Letter.txt" }).click();
  await center.waitFor({ state: "detached" });
  await page.getByRole("treeitem", { name: "Letter.txt" }).waitFor();
});

test("an upload goes on by itself when its page was loaded anew and the local network is gone", async () => {
  const { here, page, home, device, upload } = await transferring();
  await writeFile(join(here, "Fire.mov"), "");
  await truncate(join(here, "Fire.mov"), 100 * MEGABYTE);
  device.room = 1000 * MEGABYTE;
  device.fail(UPLOAD, { cutIntakeAfter: 32 * MEGABYTE });
  device.fail(UPLOAD, { hold: "second" });
  await upload("Fire.mov", "/");
  const rail = page.getByRole("region", { name: "Transfers" });
  await rail.getByRole("button", { name: /^Fire\.mov.* of 100 MB/ }).waitFor();
  await home.world.holds.held("second");
  device.lan = false;
  await page.reload();
  await rail.getByRole("button", { name: /^Fire\.mov/ }).waitFor();
  home.world.holds.release("second");
  await rail.waitFor({ state: "detached" });
  expect((await readFile(join(device.files!, "Fire.mov"))).length).toBe(100 * MEGABYTE);
  expect(1000 * MEGABYTE - device.room).toBeLessThanOrEqual(132 * MEGABYTE);
  const last = home.world.journal.entries.findLast(({ path }) => path === "/api/v1/file/upload");
  expect(last?.route).toBe("tunnel");
});

test("an upload that the device refuses for a while counts down, also through a reload, and arrives", async () => {
  const { here, page, device, upload, openCenter } = await transferring();
  await writeFile(join(here, "Plan.txt"), "a plan");
  for (let go = 0; go < 3; go++) device.fail(UPLOAD, "reject-before-execution");
  // The center is open before the time runs.
  const center = await openCenter();
  await upload("Plan.txt", "/");
  await center.getByRole("option", { name: /^Plan\.txt .* of 15/ }).waitFor();
  await page.reload();
  await expect.poll(() => readFile(join(device.files!, "Plan.txt"), "utf8").catch(() => "")).toBe("a plan");
});
