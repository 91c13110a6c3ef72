import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { accessibleBusForTest, displayForTest, missing } from "../support/virtual-desktop.ts";
import { agree, connectedComputer } from "./computer.ts";

const isReady = !missing("Xvfb", "openbox", "xterm");

/** A computer whose agents may ask for its programs. */
async function computerWithPrograms(environment: Record<string, string> = {}) {
  await displayForTest();
  const computer = await connectedComputer({
    headless: false,
    environment: { MORVANE_DESKTOP_SYSTEM: "darwin", ...environment },
  });
  const { page, device, run, question } = computer;
  const press = async (name: string, asked: Promise<Page>) => agree(await asked, name);
  // Nobody has let agents ask yet.
  expect(await run("ui.snapshot", { app: "xterm" })).toMatchObject({ ok: false, code: "pc_ui_not_authorized" });
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=this-computer"));
  await page.getByRole("button", { name: "Turn on…" }).click();
  await press("Let them ask", question());
  await page.getByText("Agents can ask to use other programs").waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("Weekend at the lake").first().click();
  await expect.poll(() => device.computer.node?.capabilities).toContain("pc.ui.type-text");
  return { ...computer, press };
}
const ask = { withinMs: 50_000 };

/** A terminal that writes down each letter as it comes, and the user's own hand. */
async function besideTerminal() {
  const file = join(temporaryFolder(), "typed");
  const listens = `stty -icanon -echo min 1; cat > '${file}'`;
  const terminal = spawn("xterm", ["-u8", "-geometry", "60x10+0+0", "-e", listens], { stdio: "ignore" });
  onTestFinished(() => void terminal.kill());
  const user = await openDesktop();
  onTestFinished(() => user.end());
  const typed = () => (existsSync(file) ? readFileSync(file, "utf8") : "");
  /** With the mouse itself, whose way to the button the application hears, too. */
  const pressByHand = async (name: string, asked: Page) => {
    const button = asked.getByRole("button", { name });
    await expect.poll(() => button.isEnabled()).toBe(true);
    const { x, y, width, height } = (await button.boundingBox())!;
    const origin = await asked.evaluate(() => ({ x: screenX, y: screenY + outerHeight - innerHeight }));
    const at = { x: Math.round(origin.x + x + width / 2), y: Math.round(origin.y + y + height / 2) };
    await user.input!.click(at, "left", 1);
    await user.input!.wheel({ x: at.x + 5, y: at.y + 5 }, { x: 0, y: 0 });
  };
  return { user, typed, pressByHand };
}

test.skipIf(!isReady)(
  "an agent uses a program that the user allowed, and each step in a terminal is asked about",
  async () => {
    const { page, device, run, question, press } = await computerWithPrograms();
    const { typed, pressByHand } = await besideTerminal();
    // A question whose answer nobody waits for any more goes by itself.
    void run("ui.snapshot", { app: "xterm" }, ask);
    const unheard = await question();
    device.computer.cut();
    await expect.poll(() => unheard.isClosed()).toBe(true);
    await expect.poll(() => device.computer.node?.capabilities).toContain("pc.ui.type-text");
    const refused = run("ui.snapshot", { app: "xterm" }, ask);
    await press("Don’t allow it", question());
    expect(await refused).toMatchObject({ ok: false, code: "pc_ui_task_denied" });
    const seen = run("ui.snapshot", { app: "xterm", include_screenshot: true }, ask);
    await press("Allow for 10 minutes", question());
    expect(await seen).toMatchObject({ ok: true, app: "xterm", screenshot_mime_type: "image/jpeg" });
    await page.getByText(/Tolv.* can use xterm for another \d+ min/).waitFor();

    // A terminal can do everything, so each step in it is asked about, with all that would be typed.
    const wanted = run("ui.type-text", { text: "Dear Mia" }, ask);
    const asked = await question();
    await asked.getByText("Dear Mia").waitFor();
    // Meanwhile no other hand is near the keys.
    expect(await run("ui.keystroke", { key: "enter" })).toMatchObject({ code: "pc_ui_local_approval_pending" });
    await pressByHand("Allow it once", asked);
    expect(await wanted).toMatchObject({ ok: true });
    const enter = run("ui.keystroke", { key: "enter" }, ask);
    await press("Allow it once", question());
    expect(await enter).toMatchObject({ ok: true });
    await expect.poll(typed).toBe("Dear Mia\n");

    await page.getByRole("button", { name: "Stop", exact: true }).first().click();
    await page.getByText(/can use xterm for another/).waitFor({ state: "detached" });
  },
);

test.skipIf(!isReady)(
  "an agent in a program stops at the user's first touch, and comes near no window of ours",
  async () => {
    const { page, run, question, press } = await computerWithPrograms();
    const { user, typed } = await besideTerminal();
    const seen = run("ui.snapshot", { app: "xterm" }, ask);
    await press("Allow for 10 minutes", question());
    expect(await seen).toMatchObject({ ok: true });

    // In the middle of a long text the user touches the mouse.
    const long = run("ui.type-text", { text: "a".repeat(4000) }, ask);
    await press("Allow it once", question());
    await expect.poll(() => typed().length).toBeGreaterThan(100);
    await user.input!.wheel({ x: 700, y: 500 }, { x: 0, y: 1 });
    expect(await long).toMatchObject({ ok: false, code: "pc_ui_user_takeover" });
    // What was typed by then may still be on its way through the terminal.
    let length = 0;
    await expect.poll(() => length === (length = typed().length), { interval: 300 }).toBe(true);
    expect(length).toBeLessThan(4000);
    await page.getByText("You’ve taken over. The agent is waiting").waitFor();
    expect(await run("ui.snapshot", { app: "xterm" })).toMatchObject({ ok: false, code: "pc_ui_user_takeover" });
    const expected = [{ window: { exists: true } }];
    expect(await run("ui.verify", { app: "xterm", expect: expected })).toMatchObject({ code: "pc_ui_user_takeover" });
    await page.getByRole("button", { name: "Resume" }).click();
    const after = await run("ui.snapshot", { app: "xterm" }, ask);
    expect(after).toMatchObject({ ok: true });

    // Our own windows are no target, by whatever way.
    const all = run("ui.desktop-snapshot", {}, ask);
    await press("Allow for 10 minutes", question());
    expect(await all).toMatchObject({ ok: true, scope: "desktop" });
    expect(await run("ui.click", { scope: "desktop", x: 900, y: 600 }, ask)).toMatchObject({
      code: "pc_ui_own_window",
    });
  },
);

/** A program with three files to choose from and a note, under a name by which it can be opened. */
function filesProgram(): string {
  const folder = temporaryFolder();
  const names = ["Map.pdf", "Boats.txt", "Huts.txt"];
  const copy = `document.oncopy = (event) => {
    event.preventDefault();
    event.clipboardData.setData("text/plain", [...document.querySelectorAll(":checked")].map((one) => one.text).join());
  };
  onkeydown = (event) => void (event.ctrlKey && event.key === "c" && document.execCommand("copy"));`;
  const list = `<select id=list multiple size=3>${names.map((name) => `<option>${name}`).join("")}</select>`;
  const page = `<title>Files</title><meta charset=utf-8><script>${copy}</script>${list}<textarea aria-label=Note></textarea>`;
  writeFileSync(join(folder, "files.html"), page);
  const own = `--no-sandbox --test-type --no-first-run --force-renderer-accessibility --user-data-dir='${folder}/profile'`;
  const start = `#!/bin/sh\nACCESSIBILITY_ENABLED=1 exec '${findBrowser()}' ${own} '--app=file://${folder}/files.html'\n`;
  writeFileSync(join(folder, "files"), start, { mode: 0o755 });
  return folder;
}

test.skipIf(!isReady || missing("dbus-daemon", "../libexec/at-spi-bus-launcher"))(
  "an agent opens a program, writes, copies, pastes and closes it, and hears what has happened",
  async () => {
    await accessibleBusForTest();
    const { run, allowing } = await computerWithPrograms({ PATH: `${filesProgram()}:${process.env["PATH"]}` });
    const step = (action: string, params: Record<string, unknown> = {}) => allowing(run(action, params, ask));
    type Element = { index: number; role: string; name: string; value?: string };
    expect(await step("ui.launch", { app: "files" })).toMatchObject({ ok: true, window_ready: true });
    const { app } = await step("ui.zoom");
    const look = async () => (await step("ui.snapshot", { app }))["elements"] as Element[];
    await expect.poll(async () => (await look()).map(({ name }) => name)).toContain("Huts.txt");
    const find = async (name: string) => (await look()).find((one) => one.name === name)!;
    const at = async (name: string, more = {}) => ({ element: (await find(name)).index, ...more });
    /** A window may still change a moment after a step. Then nothing is done with it before the agent has looked again. */
    const act = async (action: string, wish: () => Promise<Record<string, unknown>>): Promise<unknown> => {
      const answer = await step(action, await wish());
      if (answer["code"] !== "pc_ui_snapshot_stale") return answer;
      await look();
      return act(action, wish);
    };
    const press = (key: string) => act("ui.keystroke", async () => ({ key, modifiers: ["ctrl"] }));

    expect(await act("ui.type-text", () => at("Note", { text: "For Mia: " }))).toMatchObject({ ok: true });
    // The program says a moment later what it has.
    await expect.poll(async () => (await find("Note")).value).toBe("For Mia: ");
    expect(await act("ui.click", () => at("Map.pdf"))).toMatchObject({ ok: true });
    expect(await act("ui.click", () => at("Huts.txt", { modifiers: ["ctrl"] }))).toMatchObject({ ok: true });
    expect(await press("c")).toMatchObject({ ok: true });
    const copied = () => step("ui.clipboard-read", { include_text: true });
    await expect.poll(copied).toMatchObject({ text: "Map.pdf,Huts.txt" });
    expect(await act("ui.click", () => at("Note"))).toMatchObject({ ok: true });
    expect(await press("v")).toMatchObject({ ok: true });
    await expect.poll(async () => (await find("Note")).value).toContain("Map.pdf,Huts.txt");
    const { pid } = await step("ui.snapshot", { app });
    expect(await step("ui.kill-app")).toMatchObject({ ok: true });
    await expect.poll(() => existsSync(`/proc/${String(pid)}`)).toBe(false);
  },
);

/** A page as people use it all day, on which one can also share and buy. Its title says what was done last. */
const story = `<title>Story</title><meta charset=utf-8>
<style>body { margin: 0; height: 3000px } body > * { position: absolute; left: 20px; width: 300px; margin: 0 }</style>
<script>const did = (what) => void (document.title = "Story: " + what)</script>
<a style="top: 20px" href="#next" onclick="did('next')">The next page of the story</a>
<input style="top: 60px; height: 30px" aria-label="Search the story" oninput="did(value)">
<p style="top: 120px" oncopy="did('copied')">The boat left at noon, and nobody had thought of lunch.</p>
<button style="top: 200px; height: 40px" onclick="did('shared')">Share</button>
<button style="top: 260px; height: 40px" onclick="did('bought')">Buy for 5 €</button>`;

test.skipIf(!isReady || missing("dbus-daemon", "../libexec/at-spi-bus-launcher"))(
  "one question is enough for ordinary work in a program, and another one names the button that shares",
  async () => {
    await accessibleBusForTest();
    const { run, question, press } = await computerWithPrograms();
    const folder = temporaryFolder();
    writeFileSync(join(folder, "story.html"), story);
    const own = ["--no-sandbox", "--test-type", "--no-first-run", "--force-renderer-accessibility"];
    const page = [`--user-data-dir=${folder}/profile`, `--app=file://${folder}/story.html`];
    const env = { ...process.env, ACCESSIBILITY_ENABLED: "1" };
    const program = spawn(findBrowser()!, [...own, ...page], { stdio: "ignore", env });
    onTestFinished(() => void program.kill());
    const user = await openDesktop();
    onTestFinished(() => user.end());
    const title = async () => (await user.windows!.all()).find((one) => one.title.startsWith("Story"))?.title;
    await expect.poll(title).toBe("Story");
    const app = "chromium";
    const look = () => run("ui.snapshot", { app, include_screenshot: true }, ask);
    const first = look();
    await press("Allow for 10 minutes", question());
    expect(await first).toMatchObject({ ok: true, title: "Story" });
    /** Until the page is as the agent has seen it. Nobody answers a question meanwhile, so there may be none. */
    const act = async (action: string, params: Record<string, unknown>): Promise<void> => {
      const answer = await run(action, params, ask);
      if (answer["code"] !== "pc_ui_snapshot_stale") return expect(answer).toMatchObject({ ok: true });
      expect(await look()).toMatchObject({ ok: true });
      return act(action, params);
    };
    await act("ui.click", { x: 60, y: 30 });
    await expect.poll(title).toBe("Story: next");
    await act("ui.type-text", { x: 60, y: 75, text: "a boat at sea" });
    await expect.poll(title).toBe("Story: a boat at sea");
    await act("ui.drag", { from_x: 22, from_y: 128, to_x: 200, to_y: 128 });
    await act("ui.keystroke", { key: "c", modifiers: ["ctrl"] });
    await expect.poll(title).toBe("Story: copied");
    await act("ui.scroll", { x: 60, y: 400, direction: "down", amount: 1 });
    await act("ui.scroll", { x: 60, y: 400, direction: "up", amount: 5 });

    await look();
    const share = run("ui.click", { x: 60, y: 220 }, ask);
    const asked = await question();
    await asked.getByText("Share", { exact: true }).waitFor();
    await agree(asked, "Allow it once");
    expect(await share).toMatchObject({ ok: true });
    await expect.poll(title).toBe("Story: shared");
  },
);
