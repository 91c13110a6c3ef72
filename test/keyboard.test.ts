import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openProfile } from "./support/pages.ts";
import { openSignedIn } from "./support/open-signed-in.ts";
import { homeForTest } from "./support/simulated-home.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

/** What has the keyboard, by its name, and whether it lies over the page. */
const focused = (page: Page) =>
  page.evaluate(() => {
    const element = document.activeElement;
    const name =
      element?.getAttribute("aria-label") ?? element?.getAttribute("placeholder") ?? element?.textContent ?? "";
    return element?.closest("#overlay-root") ? `${name}, over the page` : name;
  });

/** Out of the text. */
const F6: [key: string, leadsTo: RegExp] = ["F6", /^(?!Write)/];
/** Each from a new chat, with where a key leads. None takes more than twice the clicks of a mouse. */
const jobs: Record<string, [key: string, leadsTo?: RegExp][]> = {
  "to play a meeting": [F6, ["m", /^Meetings/], ["Enter", /^School roof/], ["Enter", /^Play$/], [" ", /^Pause$/]],
  "to go on with a chat": [F6, ["l", /^Lisbon/], ["Enter", /^Write/]],
  "to look into a folder": [F6, ["f", /^Files/], ["Enter", /^My files/], ["ArrowDown"], ["Enter", /^Cabin/]],
  "to look at a picture": [
    F6,
    ["p", /^Pantry/],
    ["p", /^Photos/],
    ["Enter", /\.\w{3}$/],
    ["ArrowRight"],
    ["Enter", /\.\w{3}, over the page$/],
    ["Escape", /\.\w{3}$/],
  ],
  "to open an app": [F6, ["a", /^Apps/], ["Enter", /^Open/]],
  "to begin a task": [F6, ["s", /^Schedules/], ["Enter", /^What the day holds/], ["ArrowDown", /^Heating report/]],
  "to have it dark": [["Control+,", /^General/], ["Tab"], ["Tab"], ["Tab", /^Dark/], ["Enter"], ["Escape", /^Write/]],
};

/** A signed-in user's new chat. */
async function openHome(height = 720) {
  const home = await homeForTest({ pages: "out/pages", port: 0, keep: temporaryFolder() });
  const viewport = { width: 1280, height };
  const page = await (await openProfile({ baseURL: home.ready.url ?? "", viewport })).newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  await page.locator("[data-conversation]").first().waitFor();
  // Keys that lead through the page come with what the first screen does without.
  await page.getByRole("button", { name: "Search chats" }).waitFor();
  return page;
}

test("by keyboard everything is as near as by mouse", async () => {
  const page = await openHome();
  for (const [job, keys] of Object.entries(jobs)) {
    await page.getByRole("navigation", { name: "New chat" }).getByRole("button").click();
    // It goes there by itself, a moment after the press.
    await page.locator("[data-chat-composer]:focus").waitFor();
    for (const [key, leadsTo] of keys) {
      // A list that has no rows yet can't be walked through.
      await page.locator(":focus:not([role=grid]), [role=grid]:focus:has([role=row])").press(key);
      if (leadsTo) await expect.poll(() => focused(page), { message: `${job}: ${key}` }).toMatch(leadsTo);
    }
  }
  await expect.poll(() => page.locator("html").getAttribute("class")).toContain("dark");
});

test("whoever goes far in a list is on a row that they see", async () => {
  const page = await openHome(500);
  const isSeen = () =>
    page.evaluate(() => {
      const row = document.activeElement!.getBoundingClientRect();
      const under = document.elementFromPoint(row.left + row.width / 2, row.top + row.height / 2);
      return document.activeElement!.matches("[data-row-stop],[data-conversation],[data-play]") && under !== null;
    });
  const walk = async (place: string) => {
    const first = await focused(page);
    for (const key of ["PageDown", "Home", "End", "PageUp"]) {
      // Several may have the same name.
      const before = await page.evaluateHandle(() => document.activeElement);
      await page.keyboard.press(key);
      const hasGone = async () => (await before.evaluate((row) => row !== document.activeElement)) && (await isSeen());
      await expect.poll(hasGone, { message: `${place}: ${key}` }).toBe(true);
      if (key === "Home") expect(await focused(page), place).toBe(first);
    }
  };
  const rail = page.locator("aside [data-row-stop]");
  await rail.first().focus();
  await walk("the sidebar");
  for (const place of ["Schedules", "Meetings"]) {
    await rail.filter({ hasText: place }).press("Enter");
    await page.locator("main [data-row-stop]:focus").waitFor();
    await walk(place);
  }
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "Transcript" }).click();
  await page.getByRole("group", { name: "Transcript" }).press("Home");
  await expect.poll(() => focused(page)).toBe("Play from 0:00");
  await walk("a transcript");
});
