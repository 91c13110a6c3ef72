import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { ask } from "../support/sign-in.ts";

test("two windows whose session has ended elsewhere ask for one sign-in, and what was being written is still there", async () => {
  const boiler = { agent: "main", id: "morvane:u1:main:boiler", title: "The boiler", filler: 3 };
  const { home, page } = await chatPage({ sessions: [boiler] }, {}, { typed: true });
  const profile = page.context();
  const other = await profile.newPage();
  await other.goto("/");
  await other.getByRole("button", { name: "The boiler", exact: true }).click();
  await other.getByRole("heading", { name: "The boiler" }).waitFor();
  const draft = other.locator("[data-chat-composer]");
  await draft.fill("It hums since");
  await other.evaluate(() => Object.assign(globalThis, { isStillThere: true }));

  home.clouds.Global.revokeSessions("demo@example.com");
  // Back on the network, the windows look what is new.
  for (const window of [page, other]) await window.evaluate(() => dispatchEvent(new Event("online")));
  await page.getByRole("alertdialog", { name: "Please sign in again" }).waitFor();
  await other.getByRole("alertdialog", { name: "Please sign in again" }).waitFor();
  // The page begins anew, and knows who was there.
  const anew = page.waitForEvent("load");
  await page.getByRole("button", { name: "Sign in" }).click();
  await anew;
  await page.getByRole("button", { name: "Use a password instead" }).click();
  await page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "The boiler", exact: true }).waitFor();
  await ask(page, "Hello again");
  await page.getByText("You said: Hello again").waitFor();

  // The other one goes on where it was.
  await other.getByRole("alertdialog").waitFor({ state: "detached" });
  expect([await draft.inputValue(), await other.evaluate(() => "isStillThere" in globalThis)]).toEqual([
    "It hums since",
    true,
  ]);
  await draft.press("Enter");
  await other.getByText("You said: It hums since").waitFor();
});
