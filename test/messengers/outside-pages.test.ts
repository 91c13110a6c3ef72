import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

async function addingPage() {
  const opened = await chatPage({ agents: [{ id: "main", name: "Tolv", isMain: true }] });
  const { page, home } = opened;
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=im"));
  await page.getByText("Your agents answer on").waitFor();
  const window = page.getByRole("dialog").last();
  /** Opens the messenger's page and says yes there, as the user would in the browser. */
  const allow = async (button: string) => {
    const opens = page.context().waitForEvent("page");
    await window.getByRole("button", { name: button }).press("Enter");
    const outside = await opens;
    await outside
      .getByText(/^Allow as/)
      .first()
      .click();
    await outside.getByText("You can close this page.").waitFor();
    await outside.close();
    await page.evaluate(() => void globalThis.dispatchEvent(new Event("focus")));
  };
  const add = (name: string) =>
    page
      .getByRole("button", { name: new RegExp(`^${name}`) })
      .last()
      .press("Enter");
  return { page, home, window, allow, add };
}

test("one press and a yes in the browser, and the agent answers on Discord; what the cloud holds goes again", async () => {
  const { page, home, window, allow, add } = await addingPage();
  await add("Discord");
  await allow("Open Discord");
  await window.getByText("now answers on Discord").waitFor();
  await window.getByRole("button", { name: "Done" }).press("Enter");
  await page.getByRole("button", { name: "Discord, Tolv, Works" }).press("Enter");
  await window.getByRole("button", { name: "Disconnect" }).press("Enter");
  const yes = page.getByRole("alertdialog").getByRole("button", { name: "Disconnect" });
  await expect.poll(() => yes.isEnabled()).toBe(true);
  await yes.press("Enter");
  // Also while a question lies over it.
  await page.getByRole("button", { name: "Discord, Tolv, Works", includeHidden: true }).waitFor({ state: "hidden" });
  await expect.poll(() => home.clouds.Global.hosted.made.map(({ status }) => status)).toEqual(["disconnected"]);
});

test("WhatsApp is connected with the keyboard, through Meta's console and a first message", async () => {
  const { page, window, allow, add } = await addingPage();
  await add("WhatsApp");
  await window.getByRole("button", { name: "I understand" }).press("Enter");
  await window.getByLabel("Phone number ID").fill("1029384756");
  await window.getByLabel("Access token").fill("EAA1");
  await window.getByLabel("App secret").fill("s1");
  await window.getByLabel("App secret").press("Enter");
  const verifyToken = window.getByLabel("Verify token", { exact: true });
  await expect.poll(() => verifyToken.inputValue()).not.toBe("");
  const told = await verifyToken.inputValue();
  // Meta's console takes long. Whoever has closed the window goes on from the list.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: /^(Continue|Resume).*WhatsApp/ }).press("Enter");
  await expect.poll(() => verifyToken.inputValue()).toBe(told);
  await allow("Open Meta’s console");
  await allow("Write to it");
  await window.getByText("now answers on WhatsApp").waitFor();
});
