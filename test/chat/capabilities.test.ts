import type { Route } from "playwright-core";
import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("a skill and the connectors of a chat are chosen with the keyboard, and hold on", async () => {
  const { home, page, composer, frames, holds } = await chatPage({
    turns: [{ steps: [{ text: "Done." }, { end: "ok" }] }] as never,
  });
  const press = (key: string) => page.keyboard.press(key);
  const open = () => page.getByRole("button", { name: "Skills and connections" }).click();
  const row = (name: string) => page.getByRole("menuitemcheckbox", { name });
  const focus = page.locator(":focus");
  /** A key only goes where it should once the menu before it stands. */
  const focused = (name: string) => row(name).and(focus).waitFor();
  const onItem = (name: string) => page.getByRole("menuitem", { name }).and(focus).waitFor();

  // The user is in the panel before its rows are.
  home.clouds.Global.fail("GET /agent/v1/api/connectors", { hold: "connectors" });
  await open();
  await onItem("Skills");
  await press("ArrowDown");
  await onItem("Connections");
  await press("ArrowRight");
  await holds.held("connectors");
  holds.release("connectors");
  await focused("Gmail");
  await press("ArrowDown");
  await focused("Google Calendar");
  await press("Enter");
  await expect.poll(() => row("Google Calendar").getAttribute("aria-checked")).toBe("false");
  // What needs the calendar goes with it.
  await press("ArrowLeft");
  await onItem("Connections");
  await press("ArrowUp");
  await onItem("Skills");
  await press("ArrowRight");
  await focused("Weekly dinners");
  expect([await row("Mail digest").count(), await row("Free evening").count()]).toEqual([1, 0]);
  await press("Enter");
  await composer.and(focus).waitFor();
  await page.keyboard.type("/");
  await page.getByRole("option", { name: "/letters-in-short" }).waitFor();
  // In a narrow window, too, no name covers the row below it.
  await page.setViewportSize({ width: 600, height: 800 });
  const name = page.getByText("/receipts-to-table");
  expect(await name.evaluate((element) => element.getClientRects()[0]?.height)).toBeLessThan(30);
  await page.setViewportSize({ width: 1280, height: 720 });
  // Who looked through the list and types on is back in the text.
  await press("ArrowDown");
  await page.keyboard.type("letters");
  await expect.poll(() => composer.inputValue()).toBe("/letters");
  await page.getByRole("option", { name: "/letters-in-short" }).waitFor();
  await press("Enter");
  await page.getByRole("button", { name: "Remove Letters in short" }).waitFor();
  // Enter means the row that is marked, also where the pointer has marked it.
  await page.keyboard.type("/");
  await page.getByRole("option", { name: "/goal" }).hover();
  await press("Enter");
  await page.getByText("Goal", { exact: true }).waitFor();
  await page.keyboard.type("for four");
  await press("Enter");
  await expect
    .poll(() => frames("chat.send"))
    .toMatchObject([{ content: "/weekly-dinners /letters-in-short for four", goal: { text: "for four" } }]);
  await expect.poll(() => page.getByRole("button", { name: "Remove Weekly dinners" }).count()).toBe(0);

  await page.waitForURL(/\/chat\//);
  const message = page.getByRole("article", { name: "You" });
  for (const words of ["Weekly dinners", "Letters in short", "for four"])
    await message.getByText(words, { exact: true }).waitFor();
  // Who switches one off before the device has told of the others leaves those as they are.
  const asked = Promise.withResolvers<Route>();
  await page.route(/\/sessions\/.*\/settings$/, (route) => asked.resolve(route), { times: 1 });
  const found = Promise.withResolvers<void>();
  await page.route(/device\/info/, (route) => found.promise.then(() => route.continue()));
  await page.reload();
  await open();
  await page.getByRole("menuitem", { name: "Connections" }).click();
  await row("Gmail").waitFor();
  found.resolve();
  const settings = await asked.promise;
  await row("Gmail").click();
  await settings.continue();
  await expect.poll(() => row("Gmail").getAttribute("aria-checked")).toBe("false");
  await expect.poll(() => row("Google Calendar").getAttribute("aria-checked")).toBe("false");
});
