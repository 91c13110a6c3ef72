import { expect, test } from "vitest";
import { isRecord } from "#shared/readers.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { expectAccessible } from "../support/accessible.ts";
import { chatPage } from "../support/chat-page.ts";
import { openConnections, pressed } from "./connections.ts";

const card: Step = {
  card: {
    category: "interactive",
    kind: "connector.connect",
    v: 2,
    payload: { providers: ["dropbox", "todoist", "github"] },
    fallback_text: "I need these.",
  },
};
const uses = (service: string): Step[] => [{ uses: service, action: "search", result: "Found" }, { say: "Done." }];
const turns = [
  { when: "ask", repeat: true, steps: [{ say: "Please connect." }, card] },
  { when: "notes", repeat: true, steps: uses("notion") },
  { when: "files", repeat: true, steps: uses("dropbox") },
  { when: "letters", repeat: true, steps: uses("gmail") },
  { when: "dates", repeat: true, steps: uses("google-calendar") },
];

async function open() {
  const chat = await chatPage({ turns });
  const { page, composer, home, frames } = chat;
  const say = async (text: string) => {
    await composer.click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    await page.getByText(text, { exact: true }).last().waitFor();
  };
  /** What the newest message said about a service. */
  const carried = (service: string) => {
    const context = frames("chat.send")
      .map((data) => isRecord(data) && data["connector_context"])
      .at(-1);
    const overrides = isRecord(context) && Array.isArray(context["overrides"]) ? context["overrides"] : [];
    return (overrides as { provider: string; enabled: boolean }[]).find(({ provider }) => provider === service)
      ?.enabled;
  };
  return { ...chat, say, carried, cloud: home.clouds.Global };
}

test("a card connects services one by one, whatever happens on the way, and they are on in the chat that asked", async () => {
  const { page, say, carried, cloud } = await open();
  await say("ask");
  const row = (name: string) => page.locator("[data-connect-target]", { hasText: name });
  const button = (name: string, label: string) => row(name).getByRole("button", { name: new RegExp(`^${label}`) });
  const popup = await pressed(page, /^Connect .Dropbox/);
  await row("Dropbox").getByText("Waiting").waitFor();
  expect(await button("Todoist", "Connect").isDisabled()).toBe(true);
  // The page is left open, and another one begins anew.
  const [again] = await Promise.all([page.waitForEvent("popup"), button("Dropbox", "Open again").click()]);
  await again.getByRole("button", { name: "Refuse" }).click();
  await row("Dropbox").getByRole("alert").waitFor();
  const [third] = await Promise.all([page.waitForEvent("popup"), button("Dropbox", "Try").click()]);
  // The user goes elsewhere meanwhile.
  await page.getByRole("button", { name: "New chat" }).first().click();
  await third.getByRole("button", { name: "Allow as Robin at work" }).click();
  await page.getByText(/Dropbox.* is connected/).waitFor();
  await popup.close();
  await say("files");
  await page.getByText("Done.").waitFor();
  await page.getByText("ask", { exact: true }).first().click();
  await row("Dropbox").getByText("Connected").waitFor();
  await say("files");
  await expect.poll(() => carried("dropbox")).toBe(true);
  await page.getByRole("button", { name: "Done" }).click();
  await row("Todoist").waitFor({ state: "detached" });
  expect(cloud.connecting?.status).toBe("active");
});

test("a failed tool leads to its one step, and once that is done nothing is offered any more", async () => {
  const { page, say, cloud } = await open();
  await say("notes");
  const guide = page.getByTestId("connector-guide");
  await guide.getByText(/sign-in to .Notion. has expired/).waitFor();
  const popup = await pressed(page, "Sign in again");
  await popup.getByRole("button", { name: "Allow as Robin's pages" }).click();
  await guide.waitFor({ state: "detached" });
  expect(cloud.connecting?.renews?.name).toBe("Robin's pages");
  await say("notes");
  await page.getByText("Done.").nth(1).waitFor();
  expect(await guide.count()).toBe(0);
});

test("the sheet beside a chat switches what it uses, and another window sees it", async () => {
  const { page, say, carried, home } = await open();
  await page.getByRole("button", { name: "Skills and connections" }).click();
  await page.getByRole("menuitem", { name: "Connections" }).click();
  await page.getByRole("menuitem", { name: /^All connections/ }).click();
  const mail = page.getByRole("switch", { name: /Use .Gmail/ });
  await mail.click();
  await expect.poll(() => mail.getAttribute("aria-checked")).toBe("false");
  await page.reload();
  await say("notes");
  await expect.poll(() => carried("gmail")).toBe(false);
  expect(carried("google-calendar")).toBe(true);

  const other = await page.context().newPage();
  await other.goto(page.url());
  await other.getByRole("button", { name: "Skills and connections" }).click();
  await other.getByRole("menuitem", { name: "Connections" }).click();
  const row = (name: string) => other.getByRole("menuitemcheckbox", { name });
  await expect.poll(() => row("Gmail").getAttribute("aria-checked")).toBe("false");
  // It shows before the device has it, which tells it to the other window.
  const saved = other.waitForResponse(
    (answer) => answer.request().method() !== "GET" && answer.url().endsWith("/settings"),
  );
  await row("Google Calendar").click();
  await expect.poll(() => row("Google Calendar").getAttribute("aria-checked")).toBe("false");
  await saved;
  await page.bringToFront();
  await say("notes");
  await expect.poll(() => carried("google-calendar")).toBe(false);
  const made = home.world.journal.entries.filter(
    ({ method, path }) => method === "POST" && /\/chat\/.*\/sessions$/.test(path ?? ""),
  );
  expect(made.length).toBeLessThanOrEqual(2);
  await expectAccessible(page);
});

test("an agent that may not use a service gets the right by one press", async () => {
  const { page, say, cloud, home } = await open();
  cloud.letUseConnector(home.ready.devices[0]?.sn ?? "", "main", "gmail", false);
  await say("letters");
  const guide = page.getByTestId("connector-guide");
  await guide.getByText(/isn’t allowed to use .Gmail/).waitFor();
  // A tool that its user has switched off isn't allowed in passing.
  await guide.getByText(/^gmail_/).waitFor();
  await guide.getByRole("button", { name: /^Let it use .Gmail/ }).click();
  await guide.waitFor({ state: "detached" });
  await say("letters");
  await page.getByText("Done.").nth(1).waitFor();
  expect(await guide.count()).toBe(0);
});

test("what is off in a chat leads to its switch, also after a restart", async () => {
  const { page, say } = await open();
  await page.getByRole("button", { name: "Skills and connections" }).click();
  await page.getByRole("menuitem", { name: "Connections" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Gmail" }).click();
  await say("letters");
  const guide = page.getByTestId("connector-guide");
  await guide.getByText(/Gmail.* is off in this chat/).waitFor();
  await page.reload();
  await guide.getByRole("button", { name: "Connections of this chat" }).click();
  await page.getByRole("switch", { name: /Use .Gmail/ }).click();
  await guide.waitFor({ state: "detached" });
});

test("a service that is off on the device is turned on from the chat, and a refusal is told", async () => {
  const { page, say, home } = await open();
  await openConnections(page);
  const account = page.getByRole("switch", { name: /Family/ });
  await account.click();
  await expect.poll(() => account.getAttribute("aria-checked")).toBe("false");
  const changes = home.world.journal.entries.filter(({ path }) => path?.includes("/account-usage/"));
  await page.keyboard.press("Escape");
  await say("dates");
  const guide = page.getByTestId("connector-guide");
  const turnOn = guide.getByRole("button", { name: "Turn it on, also in this chat" });
  home.devices[0]?.fail(`PATCH ${changes[0]?.path}`, { status: 503 });
  await turnOn.click();
  await page.getByText(/Couldn’t change that/).waitFor();
  await turnOn.click();
  await page.getByText(/can use .Family/).waitFor();
  await guide.waitFor({ state: "detached" });
  await say("dates");
  await page.getByText("Done.").waitFor();
});

test("each switch that is off has one name in menus and card, and the press there changes it alone", async () => {
  const { page, say, cloud, home } = await open();
  const sn = home.ready.devices[0]?.sn ?? "";
  const [robin] = cloud.connectionsOf(sn);
  const policy = () => cloud.connectorPolicy(sn, "main", "gmail");
  // It was given one account, and that one is gone.
  cloud.letUseConnector(sn, "main", "gmail", true, "gone");
  await say("letters");
  const guide = page.getByTestId("connector-guide");
  await guide.getByText(/doesn’t know which .Gmail/).waitFor();
  await page.getByRole("button", { name: "Skills and connections" }).click();
  await page.getByRole("menuitem", { name: "Connections" }).click();
  const inMenu = page.getByRole("menuitemcheckbox", { name: "Gmail" });
  await inMenu.getByText("Choose which account it uses").waitFor();
  await page.getByRole("menuitem", { name: /^All connections/ }).click();
  await page.getByRole("button", { name: "Choose Gmail" }).waitFor();
  await guide.getByRole("button", { name: "Choose an account" }).click();
  await page.getByRole("menuitem", { name: robin?.name ?? "" }).click();
  await guide.waitFor({ state: "detached" });
  expect(policy()).toMatchObject({ enabled: true, connection_id: robin?.id });

  // That account is off for all agents of the device.
  const usage = page.getByRole("switch", { name: /Use .Gmail/ });
  await usage.waitFor();
  await page.evaluate(() => void (location.hash += "&settings=connectors"));
  const account = page.getByRole("switch", { name: new RegExp(robin?.name ?? "") });
  await account.click();
  await expect.poll(() => account.getAttribute("aria-checked")).toBe("false");
  await page.keyboard.press("Escape");
  await page.getByText(/^Off for agents on/).waitFor();
  await say("letters");
  await guide.getByText(/Gmail.* is off for agents on/).waitFor();
  await page.getByRole("button", { name: `Allow ${robin?.name}` }).click();
  await guide.waitFor({ state: "detached" });
  await expect.poll(() => usage.getAttribute("aria-checked")).toBe("true");
});
