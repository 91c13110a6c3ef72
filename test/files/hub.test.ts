import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { expectAccessible } from "../support/accessible.ts";
import { restingPlace } from "../support/at-rest.ts";
import { chatPage } from "../support/chat-page.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const LIST = "POST /api/v1/file/list";

async function hubPage(files: Record<string, string>) {
  const chat = await chatPage({ files }, {}, { keep: temporaryFolder() });
  const { page, home } = chat;
  await page.getByRole("button", { name: "More" }).click();
  await page.getByRole("button", { name: "Files", exact: true }).click();
  const row = (name: string) => page.getByRole("row", { name, exact: true });
  const bar = page.getByRole("toolbar", { name: "Selected files" });
  const places = page.getByRole("navigation", { name: "Places" });
  const names = () =>
    page.locator("[data-row]").evaluateAll((rows) => rows.map((one) => one.getAttribute("aria-label") ?? ""));
  return { ...chat, device: home.devices[0]!, row, bar, places, names, said: bar.getByRole("status") };
}

test("a folder of thousands is ordered by the device, and chosen from as in a file manager", async () => {
  const many = Object.fromEntries(
    Array.from({ length: 1000 }, (_, at) => [`/data/user/Many/${at}.txt`, "x".repeat((at * 7) % 1000)]),
  );
  const { page, row, bar, said, names, device } = await hubPage({ ...many, "/data/user/Many/Inside/a.txt": "" });
  await row("Many").dblclick();
  await row("0.txt").waitFor();
  // A key that comes at once is for all of them, too.
  await page.keyboard.press("ControlOrMeta+a");
  await page.keyboard.press("Delete");
  await page.getByText("Delete 1,001 items?").waitFor();
  await page.keyboard.press("Escape");
  await page.reload();
  await row("0.txt").waitFor();
  await page.getByRole("button", { name: "Size" }).click();
  // 857 × 7 ends on 999. Folders stay in front both ways.
  await expect.poll(async () => (await names()).slice(0, 2)).toEqual(["Inside", "857.txt"]);
  // Who has pressed it may want the other direction.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Size");
  await row("857.txt").click();
  // The keyboard and the view go on; the menu stands beside what it is for.
  await page.keyboard.press("ControlOrMeta+End");
  await row("0.txt").waitFor();
  await page.keyboard.press("Shift+F10");
  const menu = await restingPlace(page.getByRole("menu"));
  const chosen = await restingPlace(row("857.txt"));
  expect(Math.abs(menu.y - chosen.y - chosen.height)).toBeLessThan(10);
  await page.keyboard.press("Escape");
  await page.keyboard.press("End");
  await row("0.txt").waitFor();
  await expect.poll(() => said.textContent()).toBe("1 of 1,001 selected");
  expect((await names()).length).toBeLessThan(200);
  // Nobody has seen those in the middle.
  await page.keyboard.press("Shift+Home");
  await expect.poll(() => said.textContent()).toBe("1,001 of 1,001 selected");
  await page.keyboard.press("Home");
  await page.keyboard.press("Shift+ArrowDown");
  await page.keyboard.press("Shift+ArrowDown");
  await expect.poll(() => said.textContent()).toBe("3 of 1,001 selected");
  await row("857.txt").click({ modifiers: ["ControlOrMeta"] });
  await expect.poll(() => said.textContent()).toBe("2 of 1,001 selected");
  // All are all, also those that nobody has looked at.
  await page.keyboard.press("ControlOrMeta+a");
  await expect.poll(() => said.textContent()).toBe("1,001 of 1,001 selected");

  // What lies on top has the keys.
  await bar.getByRole("button", { name: "Delete" }).click();
  const question = page.getByRole("alertdialog").or(page.getByRole("dialog"));
  await question.waitFor();
  await page.keyboard.press("Delete");
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  await row("Inside").waitFor();

  // A device that doesn't answer has no empty folder.
  device.fail(LIST, { status: 500 });
  await row("Inside").dblclick();
  await page.getByRole("button", { name: "Try again" }).click();
  await row("a.txt").waitFor();
});

test("tags are the same everywhere, and kinds and words are found wherever they lie", async () => {
  const { page, row, bar, places, names } = await hubPage({
    "/data/user/House/Roof.txt": "slates",
    "/data/user/House/Song.mp3": "",
    "/data/user/Away/Plan.txt": `the roof of the cabin, ${"and all that is below it, ".repeat(9)}`,
    "/data/user/Away/Lake.txt": "water",
  });
  await places.getByRole("button", { name: "Documents" }).click();
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Lake.txt", "Plan.txt", "Roof.txt"]);

  // The first tag is made for the file that was to have one.
  await row("Plan.txt").click();
  await bar.getByRole("button", { name: "Tags" }).click();
  await page.getByRole("menuitem", { name: "New tag" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("To do");
  await page.keyboard.press("Enter");
  const tag = places.getByRole("button", { name: "To do" });
  await tag.waitFor();
  await row("Plan.txt").getByRole("img", { name: "Tags: To do" }).waitFor();
  await row("Roof.txt").click({ modifiers: ["ControlOrMeta"] });
  await bar.getByRole("button", { name: "Tags" }).click();
  await page.getByRole("menuitem", { name: "To do" }).click();
  await row("Roof.txt").getByRole("img", { name: "Tags: To do" }).waitFor();
  await tag.click();
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Plan.txt", "Roof.txt"]);
  await tag.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit tag" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("Urgent");
  await page.keyboard.press("Enter");
  await places.getByRole("button", { name: "Urgent" }).waitFor();
  await page.getByRole("heading", { name: "Urgent" }).waitFor();

  // A search stays where it was begun until the user wants more.
  await page.getByPlaceholder("Search").fill("a");
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Plan.txt", "Roof.txt"]);
  await places.getByRole("button", { name: "Audio" }).click();
  await row("Song.mp3").waitFor();
  await page.getByPlaceholder("Search").fill("o");
  await expect.poll(names).toEqual(["Song.mp3"]);
  await page.getByRole("button", { name: "Everywhere" }).click();
  await row("Roof.txt").waitFor();

  await places.getByRole("button", { name: "My files" }).click();
  await row("House").dblclick();
  await row("Roof.txt").waitFor();
  await page.getByPlaceholder("Search").fill("roof");
  await expect.poll(names).toEqual(["Roof.txt"]);
  await page.getByRole("button", { name: "Everywhere" }).click();
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Plan.txt", "Roof.txt"]);
  // What is done with hits is seen there.
  await row("Roof.txt").click();
  await page.keyboard.press("F2");
  await page.getByRole("textbox", { name: "Rename" }).fill("Roof of slates.txt");
  await page.keyboard.press("Enter");
  await row("Roof of slates.txt").click();
  await page.keyboard.press("Delete");
  await page.getByRole("button", { name: "Move to recycle bin" }).click();
  await expect.poll(names).toEqual(["Plan.txt"]);
  // However much is told about a file, its name can be read.
  const name = row("Plan.txt").getByText("Plan.txt", { exact: true });
  await expect.poll(() => name.evaluate((text) => text.scrollWidth <= text.clientWidth)).toBe(true);

  await places.getByRole("button", { name: "Urgent" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete tag" }).click();
  await page.getByRole("button", { name: "Delete tag" }).click();
  // Also while the question lies over it.
  const all = page.getByRole("navigation", { name: "Places", includeHidden: true });
  await all.getByRole("button", { name: "Urgent", includeHidden: true }).waitFor({ state: "detached" });
  await expectAccessible(page);
});

test("what is made in a folder stands there at once, and the keys stay with the list", async () => {
  const { page, row, bar, said } = await hubPage({
    "/data/user/House/Roof.txt": "slates",
    "/data/user/House/Wall.txt": "",
  });
  await row("House").dblclick();
  await row("Roof.txt").click();
  // Keys that nothing else has are meant for the list.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press("ControlOrMeta+a");
  await expect.poll(() => said.textContent()).toBe("2 of 2 selected");
  await bar.getByRole("button", { name: "Compress" }).click();
  await row("Roof.zip").waitFor();

  await row("Roof.txt").click();
  await page.keyboard.press("ControlOrMeta+c");
  await page.keyboard.press("ControlOrMeta+v");
  await expect.poll(() => row("Roof (1).txt").getAttribute("aria-selected")).toBe("true");
  expect(await row("Roof.txt").getAttribute("aria-selected")).toBe("false");
  await page.keyboard.press("ControlOrMeta+x");
  const cut = page.getByText("Cut: Roof (1).txt");
  await cut.waitFor();
  const paleness = (name: string) => row(name).evaluate((element) => getComputedStyle(element).opacity);
  expect([await paleness("Roof (1).txt"), await paleness("Roof.txt")]).toEqual(["0.5", "1"]);
  await page.keyboard.press("Escape");
  await cut.waitFor({ state: "detached" });

  await page.locator("[data-file-list]").click({ button: "right", position: { x: 200, y: 400 } });
  await page.getByRole("menuitem", { name: "New folder" }).click();
  await page.getByRole("textbox", { name: "Rename" }).fill("Bills");
  await page.keyboard.press("Enter");
  await row("Bills").waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute("role"))).toBe("grid");

  const dropped = await page.evaluateHandle(() => {
    const data = new DataTransfer();
    data.items.add(new File(["tiles"], "Floor.txt"));
    return data;
  });
  // It arrives only when its folder is already open.
  const isOpen = Promise.withResolvers<void>();
  await page.route("**/api/v1/file/upload*", async (route) => {
    await isOpen.promise;
    await route.continue();
  });
  await row("Bills").dispatchEvent("dragover", { dataTransfer: dropped });
  await row("Bills").dispatchEvent("drop", { dataTransfer: dropped });
  await row("Bills").dblclick();
  await page.getByRole("grid", { name: "Bills" }).getByRole("progressbar").waitFor();
  isOpen.resolve();
  // It is chosen, so that nobody has to look for it.
  await expect.poll(() => row("Floor.txt").getAttribute("aria-selected")).toBe("true");
});

test("what another computer brings appears in the open folder, and whoever works there stays where they were", async () => {
  const files = Array.from({ length: 60 }, (_, at) => [`/data/user/House/${20 + at}.txt`, ""]);
  const { page, row, said, device } = await hubPage(Object.fromEntries(files));
  await row("House").dblclick();
  await row("20.txt").click();
  await page.keyboard.press("End");
  await row("70.txt").click();
  const { y } = await restingPlace(row("70.txt"));
  await writeFile(join(device.files!, "data/user/House/10.txt"), "");
  // Their window lies beside this one.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => said.textContent()).toBe("1 of 61 selected");
  expect((await restingPlace(row("70.txt"))).y).toBe(y);
  await page.keyboard.press("Shift+ArrowDown");
  await expect.poll(() => row("71.txt").getAttribute("aria-selected")).toBe("true");
  expect(await said.textContent()).toBe("2 of 61 selected");

  // What they bring themselves is chosen and shown, one after the other, once nothing else is chosen.
  await page.keyboard.press("Escape");
  for (const name of ["11.txt", "99.txt", "12.txt"]) {
    const dropped = await page.evaluateHandle((name) => {
      const data = new DataTransfer();
      data.items.add(new File(["tiles"], name));
      return data;
    }, name);
    const list = page.getByRole("grid", { name: "House" });
    await list.dispatchEvent("dragover", { dataTransfer: dropped });
    await list.dispatchEvent("drop", { dataTransfer: dropped });
    await expect.poll(() => row(name).getAttribute("aria-selected")).toBe("true");
    expect(await said.textContent()).toMatch(/^1 of/);
  }
});

test("a picture that the device hasn't made yet appears by itself; among those of all folders it says where it lies", async () => {
  const { page, row, places } = await hubPage({ "/data/user/Lake/Boat.png": "" });
  const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  let asked = 0;
  await page.route("**/api/v1/file/thumbnail?*", (route) =>
    route.fulfill(++asked < 3 ? { status: 404 } : { contentType: "image/png", body: Buffer.from(png, "base64") }),
  );
  await row("Lake").dblclick();
  await page.getByRole("group", { name: "View" }).getByRole("button", { name: "Grid" }).click();
  const picture = row("Boat.png").locator("img");
  await expect
    .poll(() => picture.evaluateAll((all: HTMLImageElement[]) => all.map((one) => one.naturalWidth)))
    .toEqual([1]);
  expect(asked).toBe(3);
  await places.getByRole("button", { name: "Pictures" }).click();
  await row("Boat.png").getByText("My files / Lake").waitFor();
});

test("whoever presses twice near the lower edge opens the file, and one key gives a name another ending", async () => {
  const files = Array.from({ length: 40 }, (_, at) => [
    `/data/user/House/${10 + at}.txt`,
    `text ${at}\n${"line\n".repeat(300)}the end`,
  ]);
  const { page, row, bar } = await hubPage(Object.fromEntries(files));
  await row("House").dblclick();
  await row("10.txt").waitFor();
  const { x, y, height } = await restingPlace(page.locator("[data-file-list]"));
  await page.mouse.dblclick(x + 400, y + height - 42);
  const end = page.getByText("the end");
  await end.waitFor();
  // Its keys scroll it at once.
  await page.keyboard.press("End");
  await expect.poll(async () => (await end.boundingBox())!.y + (await end.boundingBox())!.height).toBeLessThan(900);
  await page.keyboard.press("Escape");
  await bar.waitFor();
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);

  await row("10.txt").click();
  await page.keyboard.press("F2");
  await page.getByRole("textbox", { name: "Rename" }).fill("Plan.md");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Change it" }).click();
  await row("Plan.md").waitFor();
});

test("a disk is read once it was opened, and then the list and the tree both have it", async () => {
  const { page, row } = await hubPage({ "/data/user/A.txt": "", "/mnt/Stick/Secret/Plan.txt": "plan" });
  let ofDisk = 0;
  page.on("request", (request) => {
    if (request.url().includes(LIST.slice(5)) && request.postData()?.includes("Stick")) ofDisk++;
  });
  await row("A.txt").waitFor();
  await page.getByRole("button", { name: "Library", exact: true }).click();
  const inTree = (name: string) => page.getByRole("treeitem", { name, exact: true });
  await inTree("Stick").waitFor();
  const go = (hash: string) => page.evaluate((to) => void (location.hash = to), hash);
  await go("#/workspace/files/all?path=%2Fmnt%2FStick%2FSecret");
  const open = page.getByRole("button", { name: "Open", exact: true });
  await open.waitFor();
  expect([ofDisk, await row("Plan.txt").count()]).toEqual([0, 0]);
  await go("#/workspace/files/all?view=recent");
  await row("A.txt").waitFor();
  expect(await row("Plan.txt").count()).toBe(0);
  await go("#/workspace/files/all?path=%2Fmnt%2FStick%2FSecret");
  await open.click();
  await row("Plan.txt").waitFor();
  expect(ofDisk).toBe(1);
  await go("#/workspace/files/all?view=recent");
  await go("#/workspace/chat");
  await row("Plan.txt").waitFor({ state: "detached" });
  await inTree("Stick").click();
  await inTree("Secret").click();
  await inTree("Plan.txt").waitFor();

  await go("#/workspace/files/all?view=disks");
  await page.getByRole("button", { name: "Eject", exact: true }).click();
  await page.getByRole("alertdialog").or(page.getByRole("dialog")).getByRole("button", { name: "Eject" }).click();
  await page.getByText("No disk is plugged in.").waitFor();
});
