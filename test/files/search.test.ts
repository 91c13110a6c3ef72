import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const SEARCH = "POST /api/v1/file/search";
const MEANINGS = "POST /api/v1/file/index/ai-search";

const many = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`/data/user/Many/page ${at}.txt`, ""]));

async function searchPage(files: Record<string, string>) {
  const chat = await chatPage({ files }, {}, { keep: temporaryFolder() });
  const { page, home } = chat;
  await page.getByRole("button", { name: "Library", exact: true }).click();
  await page.getByRole("treeitem", { name: "My files" }).waitFor();
  const hits = page.getByRole("list", { name: "Files found" }).getByRole("listitem");
  const results = page.getByRole("option");
  const names = () => results.evaluateAll((rows) => rows.map((row) => row.getAttribute("aria-label") ?? ""));
  return { ...chat, device: home.devices[0]!, hits, names, results };
}

test("names are found with their folders, and only those of the last word", async () => {
  const { home, device, page, hits } = await searchPage({
    ...many(230),
    "/data/user/House/Stove.txt": "warm",
    "/data/user/House/Roof.txt": "high",
    "/mnt/Stick/Stove, too.txt": "",
  });
  await page.getByRole("button", { name: "Find files" }).click();
  const field = page.getByPlaceholder("Find files by name");

  device.fail(SEARCH, { hold: "slow" });
  await field.fill("roof");
  await home.world.holds.held("slow");
  await field.fill("stove");
  await hits.getByText("Stove.txt").waitFor();
  home.world.holds.release("slow");
  await hits.getByText("My files / House").waitFor();
  await expect.poll(() => hits.count()).toBe(1);

  // The Enter that ends a word of an input method isn't meant for the search.
  const searches = () => home.world.journal.entries.filter(({ method, path }) => `${method} ${path}` === SEARCH).length;
  await expect.poll(searches).toBe(2);
  await field.evaluate((input: HTMLInputElement) => (input.value = "stov"));
  await field.dispatchEvent("keydown", { key: "Enter", keyCode: 229, isComposing: true, bubbles: true });

  await field.fill("page");
  await page.getByText("More than 200 found. Type more of the name.").waitFor();
  expect(searches()).toBe(3);
  await field.fill("stove");
  await hits.getByText("Stove.txt").click();
  await page.getByText("warm", { exact: true }).waitFor();
});

test("names, texts and meanings are found together, each file once, and no failure reads as nothing found", async () => {
  const { home, device, page, names, results } = await searchPage({
    "/data/user/Boiler.txt": "Serviced in May.",
    "/data/user/Letter.md": "About the boiler, and more.",
    "/data/user/Costs.csv": "heating,12",
    "/mnt/Stick/Boiler of others.txt": "",
  });
  await page.getByRole("button", { name: "Find files" }).click();
  await page.getByPlaceholder("Find files by name").fill("boiler");
  await page.getByRole("button", { name: "Look inside files, too" }).click();
  const field = page.getByRole("combobox", { name: "Search the device" });
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Boiler.txt", "Costs.csv", "Letter.md"]);
  await page.getByRole("tab", { name: "Text" }).click();
  await expect.poll(names).toEqual(["Letter.md"]);
  await results.getByText("About the boiler, and more.").waitFor();
  await page.getByRole("tab", { name: "Names" }).click();
  await expect.poll(names).toEqual(["Boiler.txt"]);
  await page.getByRole("tab", { name: "All" }).click();
  // Each tab asks anew, and the failures are for what comes next.
  await expect.poll(async () => (await names()).length).toBe(3);

  // One way that is broken takes nothing from the other.
  const searches = () => home.world.journal.entries.filter(({ method, path }) => `${method} ${path}` === SEARCH).length;
  const before = searches();
  device.fail(MEANINGS, { status: 500 });
  await field.fill("boile");
  // The next failure is for the next word.
  await expect.poll(searches).toBeGreaterThan(before);
  await page.getByText("Couldn’t search by meaning.").waitFor();
  await expect.poll(async () => (await names()).toSorted()).toEqual(["Boiler.txt", "Letter.md"]);
  device.fail(MEANINGS, { status: 500 });
  device.fail(SEARCH, { status: 500 });
  await field.fill("boiler");
  await page.getByText("Couldn’t search your device.").waitFor();
  expect(await page.getByText("Nothing found").count()).toBe(0);
  await page.getByRole("dialog").getByRole("button", { name: "Try again" }).click();
  await expect.poll(async () => (await names()).length).toBe(3);

  // A device without models for this has one way less, and that is all.
  device.fail(MEANINGS, { status: 501 });
  await field.fill("letter");
  await expect.poll(names).toEqual(["Letter.md"]);
  expect(await page.getByRole("tab", { name: "Meaning" }).count()).toBe(0);

  await field.press("Enter");
  await page.getByText("About the boiler, and more.").last().waitFor();
});

test("what the device couldn't make of a file is seen, tried again and then found by its words", async () => {
  const { device, page, names } = await searchPage({
    "/data/user/Roof.md": "New slates before the winter.",
    "/data/user/Bill.txt": "For coffee.",
  });
  device.failProcessing("document", "/data/user/Roof.md");
  const search = async () => {
    await page.getByRole("button", { name: "Find files" }).click();
    await page.getByPlaceholder("Find files by name").fill("slates");
    await page.getByRole("button", { name: "Look inside files, too" }).click();
  };
  await search();
  await page.getByText("Nothing found").waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: /^Transfers/ }).click();
  await page.getByRole("tab", { name: "On the device" }).click();
  const processing = page.getByRole("region", { name: "Done by the device itself" });
  await processing.getByRole("button", { name: /1 failed/ }).click();
  await processing.getByRole("button", { name: /^Try .*Roof/ }).click();
  await processing.getByText("Failed", { exact: true }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await search();
  await expect.poll(names).toEqual(["Roof.md"]);
});
