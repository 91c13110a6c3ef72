import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { signedInApplication } from "../support/signed-in-application.ts";
import { clickInFrame } from "../support/click-in-frame.ts";

const open = async (page: Page, title: string) => {
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: `Open ${title}` }).click();
  return page.frameLocator(`iframe[title="${title}"]`);
};
const rent = {
  kind: "grant",
  app: "household-budget",
  action: "calendar.create_event",
  params: { title: "Rent, January", note: `1180 €, ${"and so on, ".repeat(40)}to the end`, hidden: "a\u202eb" },
} as const;

test("an app asks before it acts, on whatever page the owner is", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  const dialog = page.getByRole("alertdialog");
  const budget = await open(page, "Household budget");
  await clickInFrame(budget.getByRole("button", { name: "Remind us of the rent" }));
  await dialog.getByRole("button", { name: "Allow once" }).click();
  await expect.poll(() => device.acted).toHaveLength(1);
  await budget.getByText("done").waitFor();
  await dialog.waitFor({ state: "hidden" });

  await page.getByRole("button", { name: "New chat" }).click();
  device.askToAct({ ...rent, minutes: 30 });
  device.askToAct({ ...rent, action: "calendar.delete_event", irreversible: true, minutes: 5 });
  device.askToAct({ ...rent, action: "lights.off", via: "lan_guest", minutes: 60 });
  await dialog.getByText("calendar.delete_event").waitFor();
  await dialog.getByRole("button", { name: "Show everything" }).click();
  await dialog.getByText(/and so on, to the end$/).waitFor();
  await dialog.getByText("U+202E").waitFor();
  await dialog.getByText("This can’t be undone.").waitFor();
  expect(await dialog.getByRole("button", { name: "Always allow" }).count()).toBe(0);

  // Settled by somebody else while it is on screen: the next one comes, and nothing was decided here.
  const next = () => dialog.getByRole("button", { name: "Don’t allow" });
  await next().click();
  await dialog.getByText("calendar.create_event").waitFor();
  await next().click();
  await dialog.getByText("Someone on your network is asking").waitFor();
  expect(await dialog.getByRole("button", { name: "Always allow" }).count()).toBe(0);
  // A key that was meant for the question before decides nothing.
  await expect
    .poll(async () => {
      await page.keyboard.press("Escape");
      return dialog.count();
    })
    .toBe(0);
  expect(device.acted).toHaveLength(1);
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("img", { name: "1 question waiting" }).waitFor();
});

test("what an app may always do can be taken back", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  const dialog = page.getByRole("alertdialog");
  device.askToAct({ ...rent, minutes: 30 });
  const allow = async () => {
    // What was left out might be what it is about.
    const always = dialog.getByRole("button", { name: "Always allow" });
    await dialog.getByText("Look at everything first.").waitFor();
    expect(await always.isDisabled()).toBe(true);
    await dialog.getByRole("button", { name: "Show everything" }).click();
    await dialog.getByText(/and so on, to the end$/).evaluate((text) => text.scrollIntoView({ block: "end" }));
    await always.click();
  };
  await allow();
  await expect.poll(() => device.acted).toHaveLength(1);
  device.askToAct({ ...rent, minutes: 30 });
  expect(device.acted).toHaveLength(2);

  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: "More actions for Household budget" }).click();
  await page.getByRole("menuitem", { name: "Permissions" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Ask me again" }).click();
  await page.getByText("Nothing. It asks you every time.").waitFor();
  await page.keyboard.press("Escape");
  device.askToAct({ ...rent, minutes: 30 });
  await dialog.getByText("calendar.create_event").waitFor();
  expect(device.acted).toHaveLength(2);

  // Another app may have the name of one that is gone.
  await allow();
  await expect.poll(() => device.acted).toHaveLength(3);
  await page.getByRole("button", { name: "More actions for Household budget" }).click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await dialog.getByRole("button", { name: /^Move to the recycle bin/ }).click();
  // The question hides everything else from whoever looks by names, and goes with the first press.
  await page.getByTestId("generated-app.household-budget").waitFor({ state: "detached" });
  device.askToAct({ ...rent, minutes: 30 });
  expect(device.acted).toHaveLength(3);
});
