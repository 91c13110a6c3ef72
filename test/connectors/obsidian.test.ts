import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { startApplication } from "#test/support/application.ts";
import { chatPage } from "#test/support/chat-page.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { openProfile } from "#test/support/pages.ts";
import { ask, signIn } from "#test/support/sign-in.ts";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { openConnections } from "./connections.ts";

test("one click connects the vault on this computer, and the agent reads along", async () => {
  const keep = temporaryFolder();
  const home = await homeForTest({ keep });
  const application = await startApplication(temporaryFolder(), home.settings);
  const page = await signIn(await application.page());
  await openConnections(page);
  await page.getByRole("textbox", { name: "Search services" }).fill("obsidian");
  await page.getByRole("button", { name: "Obsidian", exact: true }).click();
  const vault = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Connect Obsidian" }).click();
  await (await vault).getByRole("button", { name: "Allow as demo@example.com" }).click();
  await page.getByText("It stays in sync with Study.").waitFor();
  await page.getByRole("button", { name: "Tolv: Read" }).waitFor();
  await page.getByText("This computer", { exact: true }).waitFor();
  await page.getByRole("switch", { name: "Reach it from anywhere", checked: true }).waitFor();
  await page.getByRole("button", { name: "Repair" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Repair" }).click();
  await page.getByText("It can be reached from anywhere again.").waitFor();
  expect(readFileSync(globSync(join(keep, "**/Sunday.md"))[0]!, "utf8")).toContain("The tide turns");
});

const card: Step = {
  card: {
    category: "interactive",
    kind: "connector.connect",
    v: 2,
    payload: { providers: ["obsidian"] },
    fallback_text: "I need it.",
  },
};
const reads: Step[] = [{ uses: "obsidian", action: "search", result: "Found" }, { say: "Done." }];

test.each(["card", "guide", "address"])(
  "the vault of this computer is connected by one press from a %s",
  async (way) => {
    const { page, openedOutside } = await signedInApplication({
      keep: temporaryFolder(),
      scenario: {
        name: "notes",
        agents: [{ id: "main", name: "Tolv", isMain: true }],
        turns: [
          { when: "connect", steps: [{ say: "Please connect." }, card] },
          { when: "tides", repeat: true, steps: reads },
        ],
      },
    });
    if (way === "address") {
      await page.evaluate(() => void (location.hash += "?settings=connectors&connectorProvider=obsidian"));
    } else await ask(page, way === "card" ? "connect" : "tides");
    const connect = page.getByRole("button", { name: /^Connect .?Obsidian/ });
    await connect.click();
    // A card leads to the sheet beside the chat.
    if (way === "card") await connect.nth(1).click();
    await expect.poll(openedOutside).toHaveLength(1);
    const vault = await (await openProfile()).newPage();
    await vault.goto(openedOutside()[0] ?? "");
    await vault.getByRole("button", { name: "Allow as demo@example.com" }).click();
    if (way === "address") {
      await page.getByText(/^It stays in sync/).waitFor();
      await page.keyboard.press("Escape");
    } else await page.getByText(/Obsidian.* is connected/).waitFor();
    await ask(page, "tides again");
    await page.getByText("Done.").last().waitFor();
    await expect.poll(() => page.getByTestId("connector-guide").count()).toBe(0);
  },
);

test("a vault on a phone gets an address and a password of its own", async () => {
  const { page } = await chatPage({}, {}, { keep: temporaryFolder() });
  await openConnections(page);
  await page.getByRole("textbox", { name: "Search services" }).fill("obsidian");
  await page.getByRole("button", { name: "Obsidian", exact: true }).click();
  await page.getByRole("button", { name: "Create a password" }).click();
  const password = await page.getByText(/^[a-z2-9]{5}(?:-[a-z2-9]{5}){3}$/).innerText();
  const address = await page.getByText(/^http:.*\/dav\/$/).innerText();
  const open = (secret: string) =>
    fetch(address, { method: "PROPFIND", headers: { depth: "0", authorization: `Basic ${btoa(`sync:${secret}`)}` } });
  expect([(await open(password)).status, (await open("guessed")).status]).toEqual([207, 401]);
  await page.getByRole("button", { name: "Done" }).click();
  expect(await page.content()).not.toContain(password);
});
