import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { expectAccessible } from "../support/accessible.ts";
import { composerOf } from "../support/sign-in.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

const apps = (page: Page) => page.getByRole("button", { name: "Apps", exact: true }).click();
const choose = async (page: Page, app: string, action: string) => {
  await page.getByRole("button", { name: `Open ${app}` }).hover();
  await page.getByRole("button", { name: `More actions for ${app}` }).click();
  await page.getByRole("menuitem", { name: action }).click();
};

test("a wish becomes a draft, and then an app beside its conversation", async () => {
  const { page, home } = await signedInApplication();
  // An older device tells of no drafts.
  home.world.otherForms = false;
  await apps(page);
  await page.getByRole("button", { name: "New app" }).click();
  await page.getByRole("menuitem", { name: "Ask an agent" }).click();
  await page.getByRole("button", { name: /^A plant diary/ }).click();
  await expect.poll(() => composerOf(page).inputValue()).toMatch(/^A plant diary/);
  expect(home.devices[0]?.acted).toEqual([]);
  await composerOf(page).press("Enter");
  await page.getByText("Your agent is building the app").waitFor();
  await home.world.holds.held("building an app");
  await apps(page);
  await page.getByRole("button", { name: "Continue with Plant diary" }).click();
  await page.getByText("Your agent is building the app").waitFor();
  await apps(page);
  await page.getByRole("button", { name: "Continue with Plant diary" }).waitFor();
  // Whoever waits here sees it as soon as its agent has finished.
  home.world.holds.release("building an app");
  await page.getByRole("button", { name: "Open Plant diary" }).click();
  await page.frameLocator('iframe[title="Plant diary"]').getByText("It runs since").waitFor();
  await apps(page);
  await page.getByRole("button", { name: "Open Plant diary" }).waitFor();
  await page.getByRole("button", { name: "Continue with Plant diary" }).waitFor({ state: "detached" });

  // Elsewhere the window's chat is what it was.
  await page.getByRole("button", { name: "New chat" }).click();
  await expect.poll(() => composerOf(page).inputValue()).toBe("");
});

test("apps are pinned, edited, deleted and brought back, and each is the one that was meant", async () => {
  const { application, page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  const rail = page.getByRole("navigation", { name: "Main" });
  // What is written in the next chat is about something else: a question about an app gets a chat of its own.
  await composerOf(page).fill("Buy seeds");
  await apps(page);
  await choose(page, "Kitchen radio", "Log");
  await page.getByRole("button", { name: "Ask an agent to fix it" }).click();
  await expect.poll(() => composerOf(page).inputValue()).toMatch(/^My app “Kitchen radio”/);
  await page.getByRole("button", { name: "New chat" }).first().click();
  await expect.poll(() => composerOf(page).inputValue()).toBe("Buy seeds");

  await apps(page);
  await choose(page, "Notes", "Pin to the sidebar");
  await rail.getByRole("button", { name: "Notes", exact: true }).waitFor();

  await choose(page, "Kitchen radio", "Edit");
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Name").fill("Radio in the kitchen, which has a name that is too long");
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText(/^Your device can’t use this name/).waitFor();
  await dialog.getByLabel("Name").fill("Radio");
  device.fail("PATCH /api/v1/apps/kitchen-radio", "lost-answer");
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByRole("button", { name: "Open Radio" }).waitFor();

  await choose(page, "Notes", "Open in new window");
  const own = await application.foreignPage(new URL("/preview.html", page.url()).href);
  await own.frameLocator("iframe").getByText("Connected").waitFor();
  await choose(page, "Notes", "Delete");
  device.fail("DELETE /api/v1/apps/notes", "lost-answer");
  await page.getByRole("button", { name: "Move to the recycle bin" }).click();
  await page.getByText(/Notes.? is in the recycle bin/).waitFor();
  await rail.getByRole("button", { name: "Notes", exact: true, includeHidden: true }).waitFor({ state: "hidden" });
  // It takes nothing more that nobody could keep.
  await own.getByText("This app no longer exists").waitFor();
  await page.getByRole("button", { name: /^Recycle bin/ }).click();
  const bin = page.getByRole("dialog", { name: "Recycle bin" });
  const rows = bin.getByTestId("generated-app.recycled.notes");
  await expect.poll(() => rows.count()).toBe(2);
  await rows.filter({ hasText: "A page that two" }).getByRole("button", { name: "Restore" }).click();
  await page.getByText("Notes is back").waitFor();
  await expect.poll(() => rows.count()).toBe(1);
  await rows.getByRole("button", { name: "Restore" }).click();
  await page.getByText("Another app has this name now").waitFor();
  // Removing works by name, and there are two of this one.
  const diary = bin.getByTestId("generated-app.recycled.plant-diary").first();
  await diary.getByRole("button", { name: "Delete Plant diary for good" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete for good" }).click();
  await page.getByText("It isn’t clear whether that worked").waitFor();
  expect(await bin.getByTestId("generated-app.recycled.plant-diary").count()).toBe(2);
  await expectAccessible(page);
});
