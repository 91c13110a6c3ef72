import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openProfile } from "./support/pages.ts";
import { openSignedIn } from "./support/open-signed-in.ts";
import { homeForTest } from "./support/simulated-home.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();

/** How one gets to each field that Enter ends. */
const fields: Record<string, { at: string; open: (page: Page) => Promise<void> }> = {
  "a chat": {
    at: "chat",
    open: async (page) => {
      // Nothing can be done with a chat before the device is there.
      await page.locator("[data-conversation] ~ [aria-haspopup=menu]").nth(1).waitFor({ state: "attached" });
      await page.locator("[data-conversation]").nth(1).focus();
      await page.keyboard.press("F2");
    },
  },
  "a meeting": {
    at: "meetings",
    open: async (page) => {
      await page.locator("main [data-row-stop]").first().click();
      await page.locator("main header h1 button").click();
    },
  },
  "a file": {
    at: "files/all",
    open: async (page) => {
      await page.getByRole("row", { name: "Cabin", exact: true }).click();
      await page.keyboard.press("F2");
    },
  },
  "a tag": { at: "files/all", open: (page) => press(page, "New tag") },
  "an album": {
    at: "photos",
    open: async (page) => {
      await page.getByRole("tab", { name: "Albums" }).click();
      await press(page, "New album");
    },
  },
  "the user": {
    at: "chat?settings=account-name",
    open: (page) => page.getByRole("textbox", { name: "Your name" }).focus(),
  },
};

test("Enter within a composed word belongs to the input method, and after it keeps the name, once and whole", async () => {
  const home = await homeForTest({ pages: "out/pages", port: 0, keep: temporaryFolder() });
  const page = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  const input = await page.context().newCDPSession(page);
  const key = (type: "rawKeyDown" | "keyUp", name: string) =>
    input.send("Input.dispatchKeyEvent", { type, key: name, code: name, windowsVirtualKeyCode: 229 });
  /** As an input method does it: each letter is shown before the word is. */
  const compose = async (letters: string, word: string, endsWith: string) => {
    for (let end = 1; end <= letters.length; end++) {
      await key("rawKeyDown", "Process");
      const text = letters.slice(0, end);
      await input.send("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
    }
    await key("rawKeyDown", endsWith);
    await input.send("Input.insertText", { text: word });
    await key("keyUp", endsWith);
  };
  const focusedText = () => page.evaluate(() => (document.activeElement as HTMLInputElement).value);

  for (const [at, { at: address, open }] of Object.values(fields).entries()) {
    await page.evaluate((hash) => void (location.hash = hash), `#/workspace/${address}`);
    await open(page);
    await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("INPUT");
    await page.keyboard.press("Control+a");
    // Who wants the letters themselves ends the word with Enter.
    await compose("wen", "wen", "Enter");
    await compose("ming", "名", "Process");
    await page.keyboard.type(`${at}`);
    await expect.poll(focusedText).toBe(`wen名${at}`);
    await page.keyboard.press("Enter");
    await page.getByText(`wen名${at}`, { exact: true }).filter({ visible: true }).first().waitFor();
    await page.keyboard.press("Escape");
  }
});
