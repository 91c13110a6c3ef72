import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";

const choose = async (page: Page, app: string, action: string) => {
  await page
    .getByRole("button", { name: `Open ${app}` })
    .first()
    .hover();
  await page
    .getByRole("button", { name: `More actions for ${app}` })
    .first()
    .click();
  await page.getByRole("menuitem", { name: action }).click();
};

test("a dialog about an app of one device changes nothing on the device that is used next", async () => {
  const { page, home } = await signedInApplication();
  const [, cabin] = home.devices;
  const rail = page.getByRole("navigation", { name: "Main" });
  /** By the settings, whose button is pressed although a dialog stands before it. */
  const use = async (device: string) => {
    await page.evaluate(() => void (location.hash += "?settings=devices"));
    const choice = page.locator(`button[aria-label="Use this device: ${device}"]`);
    await choice.dispatchEvent("click");
    await choice.waitFor({ state: "detached" });
    await page.evaluate(() => void (location.hash = location.hash.replace(/\?.*/, "")));
  };
  const writes = () =>
    home.world.journal.entries.filter(
      ({ at, method, path }) => at === cabin!.sn && /^(POST|PUT|PATCH|DELETE)$/.test(method) && path.includes("/apps"),
    );
  const dialogs: [open: () => Promise<void>, press: string | RegExp][] = [
    [() => choose(page, "Pantry", "Edit"), "Save"],
    [() => choose(page, "Pantry", "Delete"), "Move to the recycle bin"],
    [() => choose(page, "Pantry", "Log"), /^Let/],
    [() => choose(page, "Pantry", "Submit to the store"), /Submit|Next|Continue/],
    [() => page.getByRole("button", { name: /^Recycle bin/ }).click(), "Restore"],
  ];
  for (const [open, press] of dialogs) {
    await rail.getByRole("button", { name: "Apps", exact: true }).click();
    await page.getByRole("button", { name: "Open Pantry", exact: true }).first().waitFor();
    await open();
    const dialog = page.locator('[role="dialog"], [role="alertdialog"]').last();
    await dialog.waitFor();
    const button = dialog.getByRole("button", { name: press }).first();
    const field = dialog.getByLabel("Name");
    if (await field.count()) await field.first().fill("Larder");
    await use("Cabin");
    // What is left of it may still be pressed.
    if (await button.count()) await button.dispatchEvent("click", undefined, { timeout: 1000 }).catch(() => {});
    await page.waitForTimeout(300);
    expect(writes(), String(press)).toEqual([]);
    await page.keyboard.press("Escape");
    await use("Study");
  }
});
