import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openSignedIn } from "../support/open-signed-in.ts";
import { openProfile } from "../support/pages.ts";
import { BASE, connectionsPage, openConnections } from "./connections.ts";

test.each([
  ["refuses", { code: "unavailable", reason: "LATER" }],
  ["does it without an answer", "lost-answer"],
] as const)("where the cloud %s, the page shows what it has", async (_, fault) => {
  const { page, cloud } = await connectionsPage("&connectorProvider=google-calendar");
  const family = page.locator("[data-account]", { hasText: "Family" });
  const press = async (name: string) => {
    await family.getByRole("button", { name }).click();
    await page.getByRole("alertdialog").getByRole("button", { name }).click();
  };
  const id = (await family.getAttribute("data-account")) ?? "";
  cloud.fail(`POST ${BASE}/me/${id}/revoke`, fault);
  await press("Disconnect");
  if (fault !== "lost-answer") {
    await family.getByText("Couldn’t disconnect this account.").waitFor();
    await press("Disconnect");
  }
  await family.getByText("Disconnected", { exact: true }).waitFor();
  cloud.fail(`DELETE ${BASE}/me/${id}`, fault);
  await press("Delete");
  if (fault !== "lost-answer") {
    await family.getByText("Couldn’t delete this account.").waitFor();
    await press("Delete");
  }
  await family.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Connect", exact: true }).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.getByRole("button", { name: /^Connect .Google Calendar/ }).waitFor();
});

test("a switch that somebody else has moved goes back, and says so", async () => {
  const { page, home } = await connectionsPage();
  const switchOn = (computer: Page) => computer.getByRole("switch", { name: /robin\.vale@example\.com/ });
  const isOn = (computer: Page) => expect.poll(() => switchOn(computer).getAttribute("aria-checked"));
  await isOn(page).toBe("true");
  const other = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(other, home.clouds.Global.signIn("demo@example.com"));
  await openConnections(other);
  for (const now of ["false", "true"]) {
    await switchOn(other).click();
    await isOn(other).toBe(now);
  }

  await switchOn(page).click();
  await page.getByText("The switch went back. It may have been changed elsewhere.").waitFor();
  await isOn(page).toBe("true");
  await switchOn(page).click();
  await isOn(page).toBe("false");
});

test("without the device accounts are disconnected all the same, and it is told once it is back", async () => {
  const { page, home } = await connectionsPage();
  const cleared = () => home.world.journal.entries.filter(({ path }) => path?.endsWith("/accounts/runtime/clear"));
  const [device] = home.devices;
  await page.getByRole("switch", { name: /Family/ }).waitFor();
  if (device) device.lan = false;
  device?.drop({ how: "cut", socket: "all" });
  await page.getByText(/You can change what its agents may use/).waitFor();
  await expect.poll(() => page.getByRole("switch").count()).toBe(0);

  // All by keyboard, and back to the row from which it began.
  const focused = (name: string | RegExp) => page.locator(":focus").and(page.getByRole("button", { name })).waitFor();
  await page.getByRole("button", { name: "Google Calendar" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Disconnect" }).press("Enter");
  const yes = page.getByRole("alertdialog").getByRole("button", { name: "Disconnect" });
  await expect.poll(() => yes.isEnabled()).toBe(true);
  await yes.press("Enter");
  await page.getByText("Disconnected", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).press("Enter");
  await focused("Google Calendar");
  expect(cleared()).toEqual([]);
  if (device) device.lan = true;
  await expect.poll(() => cleared().length).toBe(1);
});
