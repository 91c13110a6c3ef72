import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Home } from "#sim/home.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

const choose = (app: string, action: string) => async (page: Page) => {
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

const share = async (page: Page) => {
  await page.getByRole("button", { name: "Open Notes", exact: true }).first().click();
  await page.getByRole("button", { name: "Share", exact: true }).click();
};

/** The device finds that the user has changed it, and they are asked first. */
const update = async (page: Page, { world }: Home) => {
  await page.getByRole("button", { name: "Update Chore wheel" }).first().click();
  await world.holds.held("store chore-wheel");
  world.holds.release("store chore-wheel");
};

type Dialog = [open: (page: Page, home: Home) => Promise<void>, press: string | RegExp];
const dialogs: [about: string, Dialog[]][] = [
  [
    "an app",
    [
      [choose("Pantry", "Edit"), "Save"],
      [choose("Pantry", "Delete"), "Move to the recycle bin"],
      [choose("Pantry", "Log"), "Refresh"],
      [choose("Pantry", "Submit to the store"), /Submit|Next|Continue/],
      [(page) => page.getByRole("button", { name: /^Recycle bin/ }).click(), "Restore"],
    ],
  ],
  [
    "an open app, the album or an update",
    [
      [choose("Photos", "Edit"), "Save"],
      [choose("Photos", "Uninstall"), /^Uninstall/],
      [update, "Update"],
      [share, "Share"],
    ],
  ],
];

test.each(dialogs)("a dialog about %s changes nothing on the device that is used next", async (_, some) => {
  const { page, home } = await signedInApplication();
  const [, cabin] = home.devices;
  const rail = page.getByRole("navigation", { name: "Main" });
  /** By the settings, whose button is pressed although a dialog stands before it. */
  const use = async (device: string) => {
    await page.evaluate(() => void (location.hash = `${location.hash.replace(/\?.*/, "")}?settings=devices`));
    const choice = page.locator(`button[aria-label="Use this device: ${device}"]`);
    await choice.dispatchEvent("click");
    await choice.waitFor({ state: "detached" });
    await page.evaluate(() => void (location.hash = location.hash.replace(/\?.*/, "")));
  };
  /** The store's orders go to the cloud, which hands them on. */
  const writes = () =>
    home.world.journal.entries.filter(
      ({ at, method, path }) =>
        /^(POST|PUT|PATCH|DELETE)$/.test(method) &&
        (at === cabin!.sn ? /\/(native-)?apps|\/store\//.test(path) : /\/assets\/.*\/update$/.test(path)),
    );
  for (const [open, press] of some) {
    await rail.getByRole("button", { name: "Apps", exact: true }).click();
    await page.getByRole("button", { name: "Open Pantry", exact: true }).first().waitFor();
    await open(page, home);
    const dialog = page.locator('[role="dialog"], [role="alertdialog"]').last();
    const button = dialog.getByRole("button", { name: press }).first();
    await button.waitFor();
    const before = writes().length;
    const field = dialog.getByLabel("Name");
    if (await field.count()) await field.first().fill("Larder");
    await use("Cabin");
    // What is left of it may still be pressed.
    if (await button.count()) await button.dispatchEvent("click", undefined, { timeout: 1000 }).catch(() => {});
    await page.waitForTimeout(300);
    expect(writes().slice(before), String(press)).toEqual([]);
    await page.keyboard.press("Escape");
    await use("Study");
  }
});
