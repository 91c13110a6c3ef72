import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("a skill and the connectors of a chat are chosen with the keyboard, and hold on", async () => {
  const { home, page, composer, frames, holds } = await chatPage({
    turns: [{ steps: [{ text: "Done." }, { end: "ok" }] }] as never,
  });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const open = () => page.getByRole("button", { name: "Skills and connectors" }).click();
  const row = (name: string) => page.getByRole("menuitemcheckbox", { name });
  const focused = (name: string) => row(name).and(page.locator(":focus")).waitFor();

  // The user is in the panel before its rows are.
  home.clouds.Global.fail("GET /agent/v1/api/connectors", { hold: "connectors" });
  await open();
  await page.getByRole("menuitem", { name: "Skills" }).and(page.locator(":focus")).waitFor();
  await press("ArrowDown", "ArrowRight");
  await holds.held("connectors");
  holds.release("connectors");
  await focused("Gmail");
  await press("ArrowDown", "Enter");
  await expect.poll(() => row("Google Calendar").getAttribute("aria-checked")).toBe("false");
  // What needs the calendar goes with it.
  await press("ArrowLeft", "ArrowUp", "ArrowRight");
  await focused("Weekly dinners");
  expect([await row("Mail digest").count(), await row("Free evening").count()]).toEqual([1, 0]);
  await press("Enter");
  await composer.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("/letters");
  await page.getByRole("button", { name: "/letters-in-short" }).waitFor();
  await press("Enter");
  await page.getByRole("button", { name: "Remove Letters in short" }).waitFor();
  await page.keyboard.type("for four");
  await press("Enter");
  await expect
    .poll(() => frames("chat.send"))
    .toMatchObject([{ content: "/weekly-dinners /letters-in-short for four" }]);
  await expect.poll(() => page.getByRole("button", { name: "Remove Weekly dinners" }).count()).toBe(0);

  await page.waitForURL(/\/chat\//);
  await page.reload();
  await open();
  await page.getByRole("menuitem", { name: "Connectors" }).click();
  await expect.poll(() => row("Google Calendar").getAttribute("aria-checked")).toBe("false");
  expect(await row("Gmail").getAttribute("aria-checked")).toBe("true");
});
