import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { drawn } from "../support/at-rest.ts";
import { openSignedIn } from "../support/open-signed-in.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { until } from "../support/until.ts";

const DETAIL = "POST /api/v1/file/detail";

/** The library of a device that holds these files, as a signed-in user has it. */
async function libraryPage(files: Record<string, string>) {
  const keep = temporaryFolder();
  const scenario = { name: "files", agents: [{ id: "main", name: "Tolv", isMain: true }], turns: [], files };
  const home = await homeForTest({ pages: "out/pages", port: 0, keep, scenario });
  const page = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  await page.goto("/#/workspace/files");
  const [device] = home.devices;
  const row = (name: string) => page.getByRole("treeitem", { name, exact: true });
  /** Also from behind a question, which hides the rows from whoever looks by names. */
  const isGone = (name: string) =>
    page.getByRole("treeitem", { name, exact: true, includeHidden: true }).waitFor({ state: "detached" });
  const title = page.getByRole("heading", { level: 1 });
  const menu = async (name: string, action: string) => {
    await row(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: new RegExp(`^${action}`) }).click();
  };
  return {
    home,
    device: device!,
    page,
    row,
    isGone,
    title,
    menu,
    folder: join(keep, "files", device!.sn, "data/user"),
  };
}

const many = (count: number, folder = "Many") =>
  Object.fromEntries(
    Array.from({ length: count }, (_, at) => [`/data/user/${folder}/${String(at).padStart(4, "0")}.txt`, `text ${at}`]),
  );

/** Where the row stands in the window. */
const topOf = (page: Page, name: string) =>
  page.getByRole("treeitem", { name, exact: true }).evaluate((row) => Math.round(row.getBoundingClientRect().top));

test("the file that was clicked last is shown, in whatever order the device answers", async () => {
  const { home, device, page, row, isGone, title } = await libraryPage(many(12));
  await row("Many").click();
  await row("0009.txt").waitFor();
  const names = Array.from({ length: 10 }, (_, at) => `000${at}.txt`);
  for (const name of names) {
    device.fail(DETAIL, { hold: name });
    await row(name).click();
    await home.world.holds.held(name);
  }
  for (const name of names.toReversed()) home.world.holds.release(name);
  await title.getByText("0009.txt").waitFor();
  await page.getByText("text 9").waitFor();

  // By keyboard alone, from file to file and back to their folder.
  await page.keyboard.press("ArrowUp");
  await page.getByText("text 8").waitFor();
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("ArrowLeft");
  await isGone("0000.txt");
  await page.keyboard.press("Enter");
  await row("0000.txt").waitFor();

  await page.reload();
  await title.getByText("0008.txt").waitFor();
  await row("0008.txt").waitFor();
});

test("an address opens a file far beyond what is loaded, and what others change moves nothing in view", async () => {
  const { page, row, title, folder } = await libraryPage({ ...many(700), ...many(5, "Deep/er/est") });
  await row("Many").click();
  await row("0005.txt").waitFor();
  const tree = page.getByRole("tree");
  await expect.poll(() => tree.evaluate((list) => (list.scrollTop += 4000) && list.textContent)).toContain("0690.txt");
  expect(await page.locator("[data-row]").count()).toBeLessThan(200);

  await tree.evaluate((list) => (list.scrollTop -= 1000));
  await drawn(page);
  const inView = page.locator("[data-row]").nth(25);
  await expect.poll(() => inView.getAttribute("aria-label")).toMatch(/txt$/);
  const name = (await inView.getAttribute("aria-label")) ?? "";
  const before = await topOf(page, name);
  await Promise.all(["0001.txt", "0002.txt", "0003.txt"].map((file) => rm(join(folder, "Many", file))));
  await writeFile(join(folder, "Many/0650 new.txt"), "");
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect.poll(() => tree.evaluate((list) => list.scrollHeight)).toBeLessThan(24_000);
  await until(async () => (await topOf(page, name)) === before);

  await page.goto(`/#/workspace/files?select=${encodeURIComponent("/data/user/Deep/er/est/0003.txt")}`);
  await title.getByText("0003.txt").waitFor();
  await row("est").waitFor();
  await page.goto(`/#/workspace/files?select=${encodeURIComponent("/data/user/Many/0699.txt")}`);
  await title.getByText("0699.txt").waitFor();
  expect(await row("0699.txt").count()).toBe(1);

  await page.goto(`/#/workspace/files?select=${encodeURIComponent("/data/user/gone.txt")}`);
  await page.getByText("This isn’t on your device any more.").waitFor();
  await title.getByText("0699.txt").waitFor();
});

test("what was looked for far down a long folder stands in the tree, as long as it is there", async () => {
  const { page, row, isGone, title, menu } = await libraryPage(many(500));
  await page.getByRole("button", { name: "Find files" }).click();
  await page.getByPlaceholder("Find files by name").fill("0450");
  await page.getByRole("list", { name: "Files found" }).getByText("0450.txt").click();
  await title.getByText("0450.txt").waitFor();
  await page.getByRole("button", { name: "Close the search" }).click();
  await menu("0450.txt", "Rename");
  const field = page.getByRole("textbox", { name: "Rename" });
  await field.fill("Found.txt");
  await field.press("Enter");
  await row("Found.txt").waitFor();
  await isGone("0450.txt");
  await menu("Found.txt", "Delete");
  await page.getByRole("button", { name: "Move to recycle bin" }).click();
  await isGone("Found.txt");
});

test("files come, get other names, move, go and come back, and none is lost", async () => {
  const { page, row, isGone, menu, folder } = await libraryPage({
    "/data/user/A/Note.md": "old",
    "/data/user/A/Plan.txt": "plan",
    "/data/user/B/Note.md": "other",
  });
  const disk = async (name: string) => (await readdir(join(folder, name))).toSorted();
  await row("A").click();

  // Only three of the names are asked about, and none of the files is replaced.
  const chooser = page.waitForEvent("filechooser");
  await menu("A", "Upload files");
  const file = (name: string, text: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) });
  await (await chooser).setFiles([file("Note.md", "new"), file("Fresh.txt", "fresh"), file("Plan.txt", "new plan")]);
  await page.getByRole("heading", { name: "2 names are already taken" }).waitFor();
  // Taken while the question is open.
  await writeFile(join(folder, "A/Fresh.txt"), "came first");
  await page.keyboard.press("Enter");
  await row("Fresh (1).txt").waitFor();
  await expect
    .poll(() => disk("A"))
    .toEqual(["Fresh (1).txt", "Fresh.txt", "Note (1).md", "Note.md", "Plan (1).txt", "Plan.txt"]);
  expect(await readFile(join(folder, "A/Note.md"), "utf8")).toBe("old");

  await row("Fresh.txt").click();
  await page.keyboard.press("F2");
  const field = page.getByRole("textbox", { name: "Rename" });
  for (const [refused, why] of [
    ["../x.txt", "Your device can’t use this name."],
    ["Plan.txt", "This name is already taken."],
  ] as const) {
    await field.fill(refused);
    await field.press("Enter");
    await page.waitForFunction(
      (title) => document.querySelector("[data-tree-rename]")?.getAttribute("title") === title,
      why,
    );
  }
  await field.fill("Renamed.txt");
  await field.press("Enter");
  await row("Renamed.txt").waitFor();

  // Twice, and there are two of them.
  for (const times of [1, 2]) {
    await menu("B", "New folder");
    await field.press("Escape");
    await until(async () => (await disk("B")).length === times + 1);
  }

  await row("Note (1).md").click();
  await page.keyboard.press("Control+x");
  await menu("B", "Paste");
  await until(async () => (await disk("B")).includes("Note (1).md"));
  // For a moment it can stand in both folders.
  await until(async () => (await row("Note (1).md").count()) === 1);

  await row("Renamed.txt").click();
  await page.keyboard.press("Delete");
  await page.getByRole("button", { name: "Move to recycle bin" }).click();
  await isGone("Renamed.txt");
  await row("Recycle bin").click();
  await page.getByText("Renamed.txt").hover();
  await page.getByRole("button", { name: "Restore" }).click();
  await row("Renamed.txt").waitFor();

  // What is added goes where the user stands, whatever that is called by now, and nowhere when it has gone.
  const add = async () => {
    await page.getByRole("button", { name: "Add to the library" }).click();
    await page.getByRole("menuitem", { name: "New folder" }).click();
    await field.press("Escape");
  };
  await row("Renamed.txt").click();
  await row("B").click();
  await menu("B", "Rename");
  await field.fill("C");
  await field.press("Enter");
  await row("C").waitFor();
  const before = (await disk("C")).length;
  await add();
  await until(async () => (await disk("C")).length === before + 1);
  await menu("C", "Delete");
  await page.getByRole("button", { name: "Move to recycle bin" }).click();
  await isGone("C");
  const inA = (await disk("A")).length;
  await add();
  await until(async () => (await disk("A")).length === inA + 1);

  // What holds everything can't be taken away by anybody.
  await row("My files").click({ button: "right" });
  await page.getByRole("menuitem", { name: "New folder" }).waitFor();
  for (const never of ["Delete", "Rename", "Cut", "Move to…"])
    expect(await page.getByRole("menuitem", { name: never }).count()).toBe(0);
});

test("a deletion that is stopped half-way leaves a list that is true", async () => {
  const { device, page, row, isGone, menu, folder } = await libraryPage(many(500));
  await row("Many").click();
  await row("0001.txt").click();
  await page.getByText("text 1", { exact: true }).waitFor();
  device.fail("DELETE /api/v1/file/delete", { pace: 100 });
  await menu("Many", "Delete");
  await page.getByRole("button", { name: "Delete for good" }).click();
  await page.getByText(/^Deleting \d+ of 500$/).waitFor();
  await page.getByRole("button", { name: "Stop" }).click();
  await isGone("0001.txt");
  await page.getByText("This isn’t on your device any more.").waitFor();
  const left = (await readdir(join(folder, "Many"))).toSorted();
  expect(left.length).toBeGreaterThan(0);
  await row(left[0] ?? "").waitFor();
});

test("what was begun while the device was away goes on when it is back", async () => {
  const { device, page, row, menu, folder } = await libraryPage(many(300));
  await row("Many").click();
  await row("0005.txt").waitFor();
  const chooser = page.waitForEvent("filechooser");
  await menu("Many", "Upload files");
  const dialog = await chooser;
  device.lan = false;
  await device.settled();
  await page.getByRole("tree").evaluate((list) => (list.scrollTop += 9000));
  await page.getByRole("tree").getByText("Try again").waitFor();
  await page.locator("[data-context-connection-status]").waitFor();
  await dialog.setFiles([{ name: "Chosen.txt", mimeType: "text/plain", buffer: Buffer.from("meanwhile") }]);
  await page.getByText("Continues as soon as your device answers").waitFor();

  device.lan = true;
  await device.settled();
  // The page may have found the way by itself by now.
  const retry = page.getByRole("button", { name: "Try again" }).first();
  await until(async () => {
    if (await retry.isVisible()) await retry.click({ timeout: 1000 }).catch(() => {});
    return readFile(join(folder, "Many/Chosen.txt"), "utf8").then(
      (text) => text === "meanwhile",
      () => false,
    );
  });
  // The list goes on behind its first page, wherever it shows what has just arrived.
  await page
    .getByRole("treeitem", { name: /^02\d\d\.txt$/ })
    .first()
    .waitFor();
});

test("a disk is read once it was opened, and a swapped one gives away nothing", async () => {
  const { device, page, row, isGone } = await libraryPage({
    "/data/user/A/Note.md": "",
    "/mnt/Stick/Secret/Plan.txt": "plan",
  });
  let ofDisk = 0;
  page.on("request", (request) => {
    if (request.url().includes("/api/v1/file/list") && request.postData()?.includes("Stick")) ofDisk++;
  });
  await row("A").waitFor();
  await row("Stick").waitFor();
  expect(ofDisk).toBe(0);
  await row("Stick").click();
  await row("Secret").click();
  await row("Plan.txt").click();
  await page.getByText("plan", { exact: true }).waitFor();
  expect(ofDisk).toBe(2);

  await device.disk("busy", "Stick");
  const eject = async () => {
    await row("Stick").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Eject" }).click();
    await page.getByRole("button", { name: "Eject" }).click();
  };
  await eject();
  await page.getByText("Something is still using this disk.").waitFor();
  await row("Plan.txt").waitFor();
  await device.disk("free", "Stick");

  await device.disk("swap", "Stick");
  await row("Plan.txt").click();
  await page.getByText(/Stick.* was removed or replaced/).waitFor();
  await isGone("Secret");
  await row("Not Stick").waitFor();
  await expect.poll(() => row("Not Stick").getAttribute("aria-expanded")).toBe("false");
});
