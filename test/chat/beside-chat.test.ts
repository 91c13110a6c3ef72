import { mkdir, rm, utimes, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { chatPage } from "#test/support/chat-page.ts";
import { clickInFrame } from "#test/support/click-in-frame.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const FOLDER = "/data/agents/main/output/k3PzWq8LmT2a";
const LAKE = "morvane:u1:main:lake";

/** A conversation whose answer brought these files, open on the page. */
async function chatWithFiles(files: Record<string, string>, turns: { when: string; steps: Step[] }[] = []) {
  const keep = temporaryFolder();
  const make = Object.entries(files).map(([name, text]) => ({ path: `${FOLDER}/${name}`, size: text.length }));
  const sessions = [
    { agent: "main", id: LAKE, title: "Lake", turns: [{ user: "Plan it", steps: [{ say: "Here." }, { make }] }] },
  ];
  const chat = await chatPage({ sessions, turns }, {}, { keep });
  const placeOf = (name: string) => join(keep, "files", chat.home.devices[0]!.sn, FOLDER, name);
  const remove = (name: string) => rm(placeOf(name));
  const write = async (name: string, text: string | Uint8Array, changedAt = Date.now()) => {
    const file = placeOf(name);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
    await utimes(file, changedAt / 1000, changedAt / 1000);
  };
  for (const [name, text] of Object.entries(files)) await write(name, text);
  const open = () =>
    chat.page
      .getByRole("link", { name: "Lake" })
      .or(chat.page.getByText("Lake", { exact: true }))
      .first()
      .click();
  await open();
  const beside = chat.page.locator("[data-right-workspace]");
  const tabs = () =>
    beside.getByRole("tab").evaluateAll((all) => all.map((tab) => [tab.textContent, tab.ariaSelected === "true"]));
  return { ...chat, open, beside, tabs, write, remove };
}

test("documents stand beside their conversation, also after a restart, and go with the chat pages", async () => {
  const long = Array.from({ length: 200 }, (_, line) => `Line ${line}`).join("\n\n");
  const { page, beside, tabs, open } = await chatWithFiles({ "long.md": long, "list.txt": "Boots", "a.zip": "?" });
  for (const name of ["long.md", "list.txt", "a.zip"]) await page.getByRole("button", { name }).first().click();
  await beside.getByText("This kind of file can’t be shown here").waitFor();
  await expect.poll(tabs).toEqual([
    ["long.md", false],
    ["list.txt", false],
    ["a.zip", true],
  ]);
  // What closes them stands beside their list.
  const listed = await beside.getByRole("tablist").ariaSnapshot();
  expect(listed.match(/(?<=^ +- )\w+/gm)).toEqual(["tab", "tab", "tab"]);
  // The keys move the focus only.
  await beside.getByRole("tab", { selected: true }).focus();
  for (const key of ["ArrowRight", "ArrowRight", "Delete", "End", "Home"]) await page.keyboard.press(key);
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("long.md");
  await page.keyboard.press("Enter");
  const line = beside.getByText("Line 120", { exact: true });
  await line.scrollIntoViewIfNeeded();
  const stored = () => page.evaluate(() => localStorage.getItem("morvane_right_workspaces"));
  await expect.poll(stored).toMatch(/readingPosition":[1-9]/);
  await page.getByRole("button", { name: "close a.zip" }).click();

  await page.reload();
  const left = [
    ["long.md", true],
    ["list.txt", false],
  ];
  await expect.poll(tabs).toEqual(left);
  await expect.poll(() => line.evaluate((element) => element.getBoundingClientRect().top < innerHeight)).toBe(true);
  // Nobody has looked at the other one yet.
  expect(await beside.locator("[role=tabpanel][hidden] section").count()).toBe(0);
  await beside.getByRole("tab", { name: "list.txt" }).click();
  await beside.getByText("Boots").waitFor();

  await page.evaluate(() => (location.hash = "#/workspace/meetings"));
  await beside.waitFor({ state: "detached" });
  await page.goBack();
  await open();
  await page.getByText("Here.").waitFor();
  await beside.waitFor({ state: "detached" });
});

test("what the agent makes anew is seen anew, in an open document as well as in a picture", async () => {
  const picture = (width: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="30"><rect width="9" height="9"/></svg>`;
  const { page, beside, home, write } = await chatWithFiles({ "list.txt": "Boots" });
  const make = async (name: string, text: string) => {
    await write(name, text);
    const steps = [{ say: "Done." }, { make: [{ path: `${FOLDER}/${name}`, size: text.length }] }];
    await expect.poll(() => home.devices[0]!.startTurn(LAKE, steps)).toBe(true);
  };
  await page.getByRole("button", { name: "list.txt" }).first().click();
  await beside.getByText("Boots").waitFor();
  await make("list.txt", "Socks");
  await beside.getByText("Socks").waitFor();

  // Each drawing stands in a frame of its own.
  const widths = async () => {
    const frames = await page.locator("[data-chat-history] iframe").all();
    const images = frames.map((frame) => frame.contentFrame().locator("img"));
    return Promise.all(images.map((one) => one.evaluate((img: HTMLImageElement) => img.naturalWidth)));
  };
  await make("map.svg", picture(40));
  await expect.poll(widths).toEqual([40]);
  await make("map.svg", picture(50));
  await expect.poll(widths).toEqual([40, 50]);
});

/** One black line. */
function bitmap(width: number): Uint8Array {
  const file = Buffer.alloc(26 + Math.ceil((width * 3) / 4) * 4);
  file.write("BM");
  for (const [at, value] of Object.entries({ 10: 26, 14: 12 })) file.writeUInt32LE(value, Number(at));
  for (const [at, value] of Object.entries({ 18: width, 20: 1, 22: 1, 24: 24 })) file.writeUInt16LE(value, Number(at));
  return file;
}

test("a file that was old a moment ago is seen as it is now, and one that had gone can be looked for again", async () => {
  const { page, beside, write, remove } = await chatWithFiles({ "list.txt": "", "map.bmp": "", "gone.txt": "" });
  const weeksAgo = Date.now() - 20 * 86_400_000;
  await write("list.txt", "Boots", weeksAgo);
  await write("map.bmp", bitmap(40), weeksAgo);
  const width = () =>
    page
      .getByRole("dialog")
      .locator("img")
      .evaluate((img: HTMLImageElement) => img.naturalWidth);
  const open = (name: string) => page.getByRole("button", { name }).first().click();
  await open("map.bmp");
  await expect.poll(width).toBe(40);
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await open("list.txt");
  await beside.getByText("Boots").waitFor();

  await write("list.txt", "Socks");
  await write("map.bmp", bitmap(50));
  await open("list.txt");
  await beside.getByText("Socks").waitFor();
  await open("map.bmp");
  await expect.poll(width).toBe(50);
  await page.keyboard.press("Escape");

  await remove("gone.txt");
  await open("gone.txt");
  await beside.getByText("The file isn’t on your device any more.").waitFor();
  await write("gone.txt", "Back");
  await beside.getByRole("button", { name: "Try again" }).click();
  await beside.getByText("Back").waitFor();
});

test("who closes tabs with the keys goes on at the next one, and in the end where they came from", async () => {
  const { page, beside } = await chatWithFiles({ "list.txt": "Boots" });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  const pressOn = async (name: string | RegExp) => {
    await beside.getByRole("button", { name }).focus();
    // Whoever gets there by keys presses others than Enter on the way.
    await page.keyboard.press("Shift");
    await page.keyboard.press("Enter");
  };
  const file = page.getByRole("button", { name: "list.txt" }).first();
  await file.focus();
  await page.keyboard.press("Enter");
  await pressOn("Results");
  await expect.poll(focused).toBe("Results");
  await pressOn(/^list.txt/);
  await expect.poll(focused).toBe("list.txt");
  await pressOn("close Results");
  await expect.poll(focused).toBe("list.txt");
  await pressOn("close list.txt");
  await beside.waitFor({ state: "detached" });
  await expect.poll(() => file.evaluate((element) => element === document.activeElement)).toBe(true);
});

/** Ten of ten of ten… so that drawing it takes days. */
const endless = `<svg xmlns="http://www.w3.org/2000/svg"><rect id="a0" width="1" height="1"/>${Array.from(
  { length: 9 },
  (_, at) => `<g id="a${at + 1}">${`<use href="#a${at}"/>`.repeat(10)}</g>`,
).join("")}</svg>`;

test("a page or drawing that an agent made reaches nothing outside itself, and holds up nobody", async () => {
  const asked: string[] = [];
  const outside = createServer((request, answer) => {
    asked.push(request.url ?? "");
    answer.end();
  });
  await new Promise<void>((resolve) => outside.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void outside.close());
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  const html = `<!doctype html><img src="${address}/picture"><link rel="stylesheet" href="${address}/style">
    <button>Leave</button><p>Counting</p><script>
      fetch("${address}/fetch").catch(() => {});
      new Image().src = "${address}/image";
      document.querySelector("p").textContent = "Runs";
      try { top.location = "${address}/top"; } catch {}
      document.querySelector("button").onclick = () => { location.href = "${address}/gone"; };
    </script>`;
  const { page, beside, composer } = await chatWithFiles({ "page.html": html, "endless.svg": endless });
  await page.getByRole("button", { name: "page.html" }).first().click();
  const inner = beside.frameLocator("iframe").frameLocator("iframe");
  await inner.getByText("Runs").waitFor();
  await clickInFrame(inner.getByRole("button"));
  // Its frame shows the refusal instead.
  await expect.poll(() => inner.getByText("Runs").count()).toBe(0);
  expect(asked).toEqual([]);

  await page.getByRole("button", { name: "endless.svg" }).first().click();
  const drawing = page.locator("iframe[title='endless.svg']");
  await drawing.waitFor();
  await page.keyboard.press("Escape");
  await drawing.waitFor({ state: "detached" });

  await composer.evaluate((box, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([text], "mine.svg", { type: "image/svg+xml" }));
    box.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }, endless);
  const attached = page.getByRole("button", { name: /mine\.svg/ });
  await attached.locator("iframe").waitFor();
  // What the next page has is noted once the file has arrived.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain("mine.svg");
  await page.reload();
  await attached.locator("iframe").waitFor();
});

test("a browser tab that the agent hands over can be seen and used, until the user writes on", async () => {
  const hint = { type: "takeover_browser", agent_id: "main", browser_session_id: "huts", tab_id: "offer" };
  const result = JSON.stringify({ success: true, ui_hint: hint });
  const turns = [{ when: "book", steps: [{ tool: "browser_handover", result }, { say: "Yours." }] }];
  const { page, beside, composer, home } = await chatWithFiles({}, turns);
  await composer.fill("book it");
  await page.keyboard.press("Enter");
  const screen = beside.locator("canvas");
  /** Where a place of the drawn page is now: it fills the panel from its top, whatever that measures. */
  const place = async (x: number, y: number) => {
    const { x: left, y: top, width, height } = (await screen.boundingBox())!;
    const scale = Math.max(width / 560, height / 880);
    const at = { x: x * scale - (560 * scale - width) / 2, y: y * scale };
    return { at, onScreen: [left + at.x, top + at.y] as const };
  };
  /** The colour of a pixel on the button, which only the first page has. Undefined unless it is drawn pixel by pixel. */
  const button = async () => {
    const { at } = await place(120, 610);
    return screen.evaluate((canvas: HTMLCanvasElement, { x, y }) => {
      if (canvas.width !== canvas.parentElement!.clientWidth) return undefined;
      return canvas.getContext("2d")!.getImageData(x, y, 1, 1).data.slice(0, 3).join();
    }, at);
  };
  await expect.poll(button).toBe("47,93,80");
  const isLost = page.getByText("The picture was lost").waitFor();
  home.devices[0]!.drop({ how: "cut", socket: "all" });
  await isLost;
  await page.setViewportSize({ width: 1100, height: 700 });
  await expect.poll(button).toBe("47,93,80");
  await page.mouse.click(...(await place(120, 625)).onScreen);
  await expect.poll(button).toBe("247,245,239");

  await page.reload();
  await expect.poll(button).toBe("247,245,239");
  await composer.fill("Thanks");
  await page.keyboard.press("Enter");
  await beside.waitFor({ state: "detached" });
  const stopped = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/stop")).length;
  await expect.poll(stopped).toBeGreaterThan(0);
});

test("a page that the user opens in the agent's browser stays as it was while they look at something else", async () => {
  const { page, beside, home } = await chatWithFiles({});
  await page.getByRole("button", { name: "Show side panel" }).click();
  await beside.getByRole("button", { name: "Browser" }).click();
  await beside.getByRole("button", { name: "Open a page" }).click();
  await beside.locator("canvas").waitFor();
  await beside.getByRole("tab", { name: "Results" }).click();
  await beside.locator("canvas").waitFor({ state: "detached" });
  await beside.getByRole("tab", { name: "Browser" }).click();
  await beside.locator("canvas").waitFor();
  const opened = home.world.journal.entries.filter(
    ({ method, path }) => method === "POST" && path.endsWith("/browser/sessions"),
  );
  expect(opened.length).toBe(1);
});

/** What a viewer tells the remote screen of keys, by their numbers there, and of the clipboard. */
function keysIn(message: Buffer): string[] {
  if (message[0] === 6) return [message.subarray(8).toString("latin1")];
  return message[0] === 4 ? [`${message[1] ? "+" : "-"}${message.readUInt32BE(4).toString(16)}`] : [];
}

test("who writes in the agent's browser can paste there, and use an input method", async () => {
  const { page, beside, composer } = await chatWithFiles({});
  const sent: string[] = [];
  page.on("websocket", (socket) => {
    if (socket.url().includes("/websockify"))
      socket.on("framesent", ({ payload }) => void sent.push(...keysIn(Buffer.from(payload))));
  });
  await page.getByRole("button", { name: "Show side panel" }).click();
  await beside.getByRole("button", { name: "Browser" }).click();
  await beside.getByRole("button", { name: "Open a page" }).click();
  await beside.locator("canvas").waitFor();
  await beside.getByRole("status").waitFor({ state: "detached" });
  await composer.fill("milk");
  await composer.press("Control+a");
  await composer.press("Control+c");

  await beside.locator("canvas").click();
  await page.keyboard.type("a");
  await page.keyboard.press("Control+v");
  const pasted = ["+61", "-61", "+ffe3", "milk", "+76", "-76", "-ffe3"];
  await expect.poll(() => sent).toEqual(pasted);
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
  await input.send("Input.insertText", { text: "日é" });
  await page.keyboard.press("Enter");
  const written = ["+10065e5", "-10065e5", "+e9", "-e9", "+ff0d", "-ff0d"];
  await expect.poll(() => sent).toEqual([...pasted, ...written]);

  // There the viewer holds back a Ctrl that may be half of an AltGr.
  await page.evaluate(() => Object.defineProperty(navigator, "platform", { value: "Win32" }));
  sent.length = 0;
  await page.keyboard.press("Control+v");
  await expect.poll(() => sent).toEqual(pasted.slice(2));
});

test("where a tab of the agent would cover the chat, it waits for who is writing", async () => {
  const hint = { type: "takeover_browser", agent_id: "main", browser_session_id: "huts", tab_id: "offer" };
  const result = JSON.stringify({ success: true, ui_hint: hint });
  const steps = [{ hold: "looking" }, { tool: "browser_handover", result }, { say: "Yours." }];
  const { page, beside, composer, home } = await chatWithFiles({}, [{ when: "book", steps }]);
  await page.setViewportSize({ width: 853, height: 533 });
  await composer.fill("book it");
  await page.keyboard.press("Enter");
  await home.world.holds.held("looking");
  await page.keyboard.type("And take");
  home.world.holds.release("looking");
  await page.getByText("Yours.").waitFor();
  await page.keyboard.type(" the boat");
  await expect.poll(() => composer.inputValue()).toBe("And take the boat");
  expect(await beside.count()).toBe(0);
  await page.getByRole("button", { name: "Show side panel" }).click();
  await beside.locator("canvas").waitFor();
});
