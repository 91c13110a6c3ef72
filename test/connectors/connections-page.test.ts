import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { openSignedIn } from "../support/open-signed-in.ts";
import { openProfile } from "../support/pages.ts";

const BASE = "/agent/v1/api/connectors";

async function openConnections(page: Page, extra = ""): Promise<void> {
  await page.getByRole("button", { name: "Skills and connectors" }).waitFor();
  await page.evaluate((more) => void (location.hash += `?settings=connectors${more}`), extra);
}

/** The settings' page over a chat, in a browser with the user signed in. */
async function connectionsPage(extra = "") {
  const opened = await chatPage({});
  const { page, home } = opened;
  await openConnections(page, extra);
  const cloud = home.clouds.Global;
  /** The row of a service or of an account. */
  const row = (text: string) => page.locator("[data-service]", { hasText: text }).locator("xpath=../..");
  return { ...opened, cloud, row };
}

async function pressed(page: Page, name: string | RegExp): Promise<Page> {
  const [popup] = await Promise.all([page.waitForEvent("popup"), page.getByRole("button", { name }).click()]);
  return popup;
}

test("an account is connected once the catalogue shows it, whatever a browser says", async () => {
  const { page, cloud, row } = await connectionsPage();
  cloud.connectorTrouble.showsAtReading = 3;
  await page.getByPlaceholder("Search 140 services").waitFor();
  await page.getByRole("textbox", { name: "Search services" }).fill("trello");
  const popup = await pressed(page, /^Connect .Trello/);
  await row("Trello").getByText("Waiting for your browser…").waitFor();
  await expect.poll(() => popup.evaluate(() => opener === null).catch(() => true)).toBe(true);
  cloud.answerConnecting("robin@trello.example");
  await page.getByText(/Trello. is connected/).waitFor();
  await page.getByRole("button", { name: "Clear" }).click();
  await row("Trello").getByText("robin@trello.example").waitFor();
  await row("Trello").getByRole("switch", { checked: true }).waitFor();
});

test("an expired account is renewed as the same one, and only as that", async () => {
  const { page, cloud, row } = await connectionsPage();
  await row("Notion")
    .getByText(/^Signed out since/)
    .waitFor();
  await pressed(page, "Sign in again");
  await row("Notion").getByText("Waiting for your browser…").waitFor();
  expect(() => cloud.answerConnecting("somebody else")).toThrow();
  await row("Notion").getByText("That didn’t work.").waitFor();
  await pressed(page, "Try again");
  await row("Notion").getByText("Waiting for your browser…").waitFor();
  cloud.answerConnecting("Robin's pages");
  await row("Notion").getByText("Robin's pages").waitFor();
});

test("what the user cancels is cancelled at the cloud, too", async () => {
  const { page, cloud, row } = await connectionsPage();
  await row("Notion").waitFor();
  await pressed(page, "Sign in again");
  await row("Notion").getByRole("button", { name: "Cancel" }).click();
  await row("Notion").getByRole("button", { name: "Sign in again" }).waitFor();
  await expect.poll(() => cloud.connecting?.status).toBe("cancelled");
});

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
  await family.getByText(/Family., disconnected/).waitFor();
  cloud.fail(`DELETE ${BASE}/me/${id}`, fault);
  await press("Delete");
  if (fault !== "lost-answer") {
    await family.getByText("Couldn’t delete this account.").waitFor();
    await press("Delete");
  }
  await family.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Connect", exact: true }).waitFor();
});

test("a switch that somebody else has moved goes back, and says so", async () => {
  const { page, home } = await connectionsPage();
  const switchOn = (computer: Page) => computer.getByRole("switch", { name: /robin\.vale@example\.com/ });
  const isOn = (computer: Page) => expect.poll(() => switchOn(computer).getAttribute("aria-checked"));
  await isOn(page).toBe("true");
  const other = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(other, home.clouds.Global.signIn("demo@example.com"));
  await openConnections(other);
  await switchOn(other).click();
  await isOn(other).toBe("false");

  await switchOn(page).click();
  await page.getByText("The switch went back. It may have been changed elsewhere.").waitFor();
  await isOn(page).toBe("false");
  await switchOn(page).click();
  await isOn(page).toBe("true");
});

test("Lark makes an application first, then asks who the user is, within one attempt", async () => {
  const { page, cloud, row } = await connectionsPage();
  await page.context().route(/larksuite\.com/, (route) => route.fulfill({ contentType: "text/html", body: "Lark" }));
  await page.getByRole("textbox", { name: "Search services" }).fill("lark");
  const popup = await pressed(page, /^Connect .Lark/);
  await row("Lark").getByText("Waiting for your browser…").waitFor();
  const { state } = cloud.connecting ?? {};
  await expect.poll(() => popup.url()).toContain("open.larksuite.com/page/cli?user_code=");
  cloud.answerConnecting("Robin");
  // Only a click may open a further window.
  const next = await pressed(page, "Go on");
  await expect.poll(() => next.url()).toContain("accounts.larksuite.com/oauth/v1/device/verify?user_code=");
  cloud.answerConnecting("Robin");
  await page.getByText(/Lark. is connected/).waitFor();
  expect(cloud.connecting?.state).toBe(state);
});

test("what keeps an account from being connected is said, and another try is offered", async () => {
  const { page, cloud, row } = await connectionsPage();
  await page.getByRole("textbox", { name: "Search services" }).fill("lark");
  await pressed(page, /^Connect .Lark/);
  await row("Lark").getByText("Waiting for your browser…").waitFor();
  cloud.answerConnecting(undefined, "oauth_application_registration_brand_mismatch");
  await page.getByText(/^This account belongs to .Feishu., not to .Lark/).waitFor();
  await row("Lark").getByText("That didn’t work.").waitFor();

  cloud.fail(`POST ${BASE}/lark/authorize`, { code: "unavailable", reason: "LATER" });
  await row("Lark").getByRole("button", { name: "Try again" }).click();
  await row("Lark").getByText("That didn’t work.").waitFor();
  await page.evaluate(() => void Object.assign(window, { open: () => null }));
  await row("Lark").getByRole("button", { name: "Try again" }).click();
  await row("Lark").getByText("Your browser blocked the window.").waitFor();
  await expect.poll(() => cloud.connecting?.status).toBe("cancelled");
});

test("without the device accounts are disconnected all the same, and it is told once it is back", async () => {
  const { page, home } = await connectionsPage();
  const cleared = () => home.world.journal.entries.filter(({ path }) => path?.endsWith("/accounts/runtime/clear"));
  const [device] = home.devices;
  await page.getByRole("switch", { name: /Family/ }).waitFor();
  if (device) device.lan = false;
  device?.drop({ how: "cut", socket: "all" });
  await page.getByText(/is away\. What its agents may use/).waitFor();
  expect(await page.getByRole("switch").count()).toBe(0);

  // All by keyboard, and back to the row from which it began.
  const focused = (name: string | RegExp) => page.locator(":focus").and(page.getByRole("button", { name })).waitFor();
  await page.getByRole("button", { name: "Google Calendar" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Disconnect" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "Disconnect" }).press("Enter");
  await page.getByText(/Family., disconnected/).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).press("Enter");
  await focused("Google Calendar");
  expect(cleared()).toEqual([]);
  if (device) device.lan = true;
  await expect.poll(() => cleared().length, { timeout: 60_000 }).toBe(1);
});
