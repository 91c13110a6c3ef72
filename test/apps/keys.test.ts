import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { restingPlace } from "../support/at-rest.ts";
import { componentPage, openProfile } from "../support/pages.ts";
import { composerOf } from "../support/sign-in.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

/** Wants the keyboard all the time, and tells the page around it whatever it gets. */
const listens = `
  const field = document.body.appendChild(document.createElement("input"));
  setInterval(() => { window.focus(); field.focus(); }, 5);
  addEventListener("keydown", ({ key }) => top.postMessage("heard " + key, "*"));`;

/** By a click, which a page that has only just come doesn't take. */
async function giveKeys(frame: Locator): Promise<void> {
  const hasKeys = async () => {
    await frame.click({ position: { x: 5, y: 5 } });
    return frame.getAttribute("data-has-keys");
  };
  await expect.poll(hasKeys).not.toBeNull();
}

test("what is drawn beside the user hears no key that wasn't meant for it, and calls nobody", async () => {
  const called: string[] = [];
  const server = createServer((socket) => {
    called.push("connected");
    socket.on("error", () => {}).destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const htmlContent = `<!doctype html><link rel="preconnect" href="http://127.0.0.1:${(server.address() as AddressInfo).port}">
    <body><h1>Drawn</h1><script>${listens}
    top.postMessage("calls " + typeof globalThis.RTCPeerConnection, "*");
    const inner = document.createElement("iframe");
    inner.srcdoc = "<script>top.postMessage('calls ' + typeof globalThis.RTCPeerConnection, '*')<" + "/script>";
    document.body.append(inner);</script>`;
  const { page } = await signedInApplication({
    scenario: {
      name: "keys",
      agents: [{ id: "main", name: "Tolv", isMain: true }],
      turns: [],
      sessions: [
        {
          agent: "main",
          id: "morvane:u1:main:drawn",
          title: "A drawing",
          turns: [{ user: "Draw", steps: [{ show: { canvas_preview: { title: "Drawn", htmlContent } } }] }],
        },
      ],
    },
  });
  await page.evaluate(() => {
    const told: string[] = [];
    Object.assign(globalThis, { told });
    addEventListener("message", ({ data }) => typeof data === "string" && told.push(data));
    // Whoever asked the page while somebody types would count as its user, so it says by itself where the keyboard stays.
    let [last, times] = [document.activeElement, 0];
    addEventListener("pointerdown", () => (times = 0), { capture: true });
    addEventListener("blur", () => (times = 0));
    setInterval(() => {
      const now = document.activeElement;
      times = now === last ? times + 1 : 0;
      last = now;
      if (times && times % 12 === 0) console.log(`the keys stay in ${now?.getAttribute("placeholder")}`);
    }, 25);
  });
  const staysIn = (field: string) =>
    page.waitForEvent("console", (said) => said.text().startsWith(`the keys stay in ${field}`));
  const told = () => page.evaluate(() => (globalThis as unknown as { told: string[] }).told);
  await page.getByText("A drawing").filter({ visible: true }).first().click();
  // Whoever looked into the drawing would count as its user, and it might take the keyboard.
  await expect.poll(async () => (await told()).length).toBe(2);
  const composer = composerOf(page);
  await composer.click();
  await staysIn("Write");
  await page.keyboard.type("my secret", { delay: 15 });
  expect([await composer.inputValue(), await told()]).toEqual(["my secret", ["calls undefined", "calls undefined"]]);

  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: "Open Notes" }).click();
  const app = page.frameLocator("iframe[title=Notes]").locator("body");
  await app.evaluate(
    (body, script) => body.append(Object.assign(document.createElement("script"), { text: script })),
    listens,
  );
  // The app may have the keyboard now, and for some seconds take it by itself.
  await giveKeys(page.locator("iframe[title=Notes]"));
  await page.keyboard.press("a");
  await expect.poll(told).toContain("heard a");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Connections", exact: true }).click();
  const search = page.getByPlaceholder(/^Search \d+ services/);
  const { x, y, height } = await restingPlace(search);
  await page.mouse.click(x + 40, y + height / 2);
  // What the app grasps now is taken back before a hand has gone from the mouse to the keyboard, or later on a busy computer.
  // A key that came before would still reach it.
  await staysIn("Search");
  await page.keyboard.type("my password", { delay: 15 });
  expect(await search.inputValue()).toBe("my password");
  expect(await told()).toEqual(["calls undefined", "calls undefined", "heard a"]);
  expect(called).toEqual([]);
});

test("in a plain browser, too, words stay in their field, also from a page that waits until the user thinks", async () => {
  const page = await (await openProfile({ viewport: { width: 600, height: 500 } })).newPage();
  await page.goto(componentPage("test/apps/keys-page.tsx"));
  const field = page.getByRole("textbox").first();
  await field.waitFor();
  // Whoever asked the page itself would count as its user.
  const heard: string[] = [];
  page.on("console", (message) => heard.push(message.text()));
  const begin = async (grasps: string) => {
    await page.evaluate((script) => {
      const frame = document.createElement("iframe");
      frame.sandbox.add("allow-scripts");
      frame.srcdoc = `<input><script>const field = document.querySelector("input");
        ${script}
        field.addEventListener("focus", () => console.log("grasp"));
        addEventListener("keydown", ({ key }) => console.log(key));</script>`;
      document.querySelector("iframe")?.remove();
      document.body.append(frame);
    }, grasps);
    await page.frameLocator("iframe").locator("input").waitFor({ state: "attached" });
    await field.click();
    heard.length = 0;
  };

  await begin("setInterval(() => field.focus(), 5);");
  // It has had its chances, and is gone.
  await page.waitForFunction(() => document.querySelector("iframe")?.src === "about:blank");
  await page.keyboard.type("one ");
  // However slowly somebody types, it comes after the word. Whoever asked the page itself would count as its user again.
  await page.evaluate(() => {
    addEventListener("keydown", ({ key }) => {
      if (key === " ") document.querySelector("iframe")?.contentWindow?.postMessage("a word", "*");
    });
    document.querySelector("textarea")?.addEventListener("focus", () => console.log("back"));
  });
  await begin('addEventListener("message", () => setTimeout(() => field.focus(), 1200));');
  const back = () => heard.filter((said) => said === "back").length;
  await page.keyboard.type("two ", { delay: 20 });
  await expect.poll(back).toBe(1);
  await page.keyboard.type("three ", { delay: 20 });
  await expect.poll(back).toBe(2);
  await page.keyboard.type("four", { delay: 20 });
  expect([await field.inputValue(), new Set(heard)]).toEqual(["one two three four", new Set(["grasp", "back"])]);
  expect(await page.locator("iframe").getAttribute("src")).toBe("about:blank");

  await begin("");
  // The user's hand goes to the mouse.
  await pause(500);
  await giveKeys(page.locator("iframe"));
  await page.keyboard.press("a");
  await expect.poll(() => heard).toEqual(["a"]);
});
