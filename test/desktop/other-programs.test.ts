import { execFileSync, spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { atLayout } from "#platform/linux/keyboard.ts";
import { XServer } from "#platform/linux/x-server.ts";
import { accessibleBusForTest, displayForTest, missing } from "#test/support/virtual-desktop.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const isReady = !missing("Xvfb", "openbox", "xterm");

/** A terminal that writes what is typed into a file. */
function openTerminal(title: string, file: string): void {
  const terminal = spawn("xterm", ["-u8", "-T", title, "-e", `cat > '${file}'`], { stdio: "ignore" });
  onTestFinished(() => void terminal.kill());
}

test.skipIf(!isReady)("other programs are seen, heard and steered", async () => {
  await displayForTest();
  const folder = temporaryFolder();
  const [first, second] = [join(folder, "first"), join(folder, "second")];
  const desktop = await openDesktop();
  onTestFinished(() => desktop.end());
  const { windows, keys, input, clipboard, pictures, lastInput } = desktop;
  const fronts: (string | undefined)[] = [];
  windows!.onFront((window) => window && fronts.at(-1) !== window.title && fronts.push(window.title));
  const find = async (title: string) => (await windows!.all()).find((window) => window.title === title);
  openTerminal("First", first);
  await expect.poll(() => find("First")).toBeDefined();
  openTerminal("Second", second);
  await expect.poll(() => find("Second")).toBeDefined();

  const window = (await find("First"))!;
  expect(window.program).toContain("xterm");
  expect(await windows!.bringForward(window)).toBe(true);
  await expect.poll(() => fronts.at(-1)).toBe("First");
  const heard: string[] = [];
  const off = keys!.start(
    (event) => heard.push("code" in event ? `${event.kind} ${event.code}` : event.kind),
    () => {},
  );
  await input!.press(["Shift", "K"]);
  await input!.wheel(window.bounds, { x: 0, y: 1 });
  await expect.poll(() => heard).toEqual(["down 42", "down 37", "up 37", "up 42", "wheel"]);
  off();
  await input!.type(" Łovelace, 你好: ÄÖ (50 %)\n");
  await expect.poll(() => existsSync(first) && readFileSync(first, "utf8")).toBe("K Łovelace, 你好: ÄÖ (50 %)\n");
  expect(readFileSync(second, "utf8")).toBe("");
  expect([heard.length, (await lastInput!())! < 10_000]).toEqual([5, true]);

  const other = await openDesktop();
  onTestFinished(() => other.end());
  const changed = new Promise<void>((resolve) => clipboard!.onChanged(resolve));
  expect(await other.clipboard!.write("Grüße")).toBe(true);
  await changed;
  expect([await clipboard!.text(), await clipboard!.png(), clipboard!.revision()]).toEqual(["Grüße", undefined, 1]);
  const picture = await pictures!.take(window);
  expect(picture?.rgb.length).toBe(window.bounds.width * window.bounds.height * 3);
});

test.skipIf(!isReady || missing("dbus-daemon", "../libexec/at-spi-bus-launcher"))(
  "a button of another program is pressed by its name and by its place",
  async () => {
    await displayForTest();
    await accessibleBusForTest();
    const folder = temporaryFolder();
    const script = "document.title = `Pressed ${++presses}`; document.execCommand('copy')";
    // Such a long text comes to the clipboard in pieces.
    const copy =
      "document.oncopy = (event) => { event.preventDefault(); event.clipboardData.setData('text/plain', 'ä'.repeat(2e6)) }";
    const save = `<div role=menuitem tabindex=0 onclick="document.title = 'Saved'">Save as…</div>`;
    const menu = `<div role=menubar><div role=menuitem aria-haspopup=menu tabindex=0 onclick="lines.hidden = false">File</div></div><div id=lines role=menu hidden>${save}</div>`;
    writeFileSync(
      join(folder, "form.html"),
      `<title>Form</title><meta charset=utf-8><script>presses = 0; ${copy}</script><button onclick="${script}">Go on</button>${menu}`,
    );
    const own = [
      "--no-sandbox",
      "--no-first-run",
      "--force-renderer-accessibility",
      `--user-data-dir=${folder}/profile`,
    ];
    const env = { ...process.env, ACCESSIBILITY_ENABLED: "1" };
    const browser = spawn(findBrowser()!, [...own, `file://${folder}/form.html`], { stdio: "ignore", env });
    onTestFinished(() => void browser.kill());
    const desktop = await openDesktop();
    onTestFinished(() => desktop.end());
    const { windows, texts, input, clipboard } = desktop;
    const find = async (title: string) => (await windows!.all()).find((window) => window.title.startsWith(title));
    await expect.poll(() => find("Form")).toBeDefined();
    const form = (await find("Form"))!;
    const button = async () => (await texts!.elements(form, 3000)).elements.find(({ name }) => name === "Go on");
    await expect.poll(button).toMatchObject({ role: "push button" });
    const found = (await button())!;
    expect(await texts!.press(found)).toBe(true);
    await expect.poll(() => find("Pressed 1")).toBeDefined();
    await input!.click({ x: found.bounds.x + 10, y: found.bounds.y + 10 }, "left", 1);
    await expect.poll(() => find("Pressed 2")).toBeDefined();
    await expect.poll(async () => (await clipboard!.text())?.length).toBe(2e6);

    const copied = (await find("Pressed 2"))!;
    // The second menu stands in the page only while it's open.
    expect(await texts!.choose!(copied, ["File", "Print"])).toBe(false);
    expect(await texts!.choose!(copied, ["File", "Save as"])).toBe(true);
    await expect.poll(() => find("Saved")).toBeDefined();
  },
);

test.skipIf(!isReady || missing("setxkbmap"))(
  "the right letters arrive and are heard, whatever layout the user has chosen",
  async () => {
    await displayForTest();
    execFileSync("setxkbmap", ["-layout", "fr,ru,gr"], { stdio: "ignore" });
    const file = join(temporaryFolder(), "typed");
    const desktop = await openDesktop();
    onTestFinished(() => desktop.end());
    const { windows, keys, input } = desktop;
    openTerminal("Typed", file);
    await expect.poll(async () => (await windows!.front())?.title).toBe("Typed");
    await expect.poll(() => existsSync(file)).toBe(true);
    const heard: string[] = [];
    const off = keys!.start(
      (event) => heard.push(("text" in event && event.text) || ""),
      () => {},
    );
    onTestFinished(off);
    const server = await XServer.connect();
    onTestFinished(() => server.end());
    const texts = ["Zebra, Łódź & Müller!", "Привет, мир 5", "Γειά σου, κόσμε"];
    for (const layout of [0, 1, 2]) {
      await atLayout(server, layout, {}, async () => {
        await input!.press(["CapsLock"]);
        for (const text of texts) await input!.type(`${text}\n`);
        await input!.press(["CapsLock"]);
        // Elsewhere this key would quit a program.
        await input!.press(["Control", "A"]);
        await expect.poll(() => heard.join("")).toBe(`${texts.join("")}a`);
        heard.length = 0;
      });
    }
    const all = `${texts.join("\n")}\n`;
    await expect.poll(() => readFileSync(file, "utf8").replaceAll("\u0001", "")).toBe(all.repeat(3));
  },
);

test.skipIf(!isReady)("however quickly windows come and go, the last word is about the one in front", async () => {
  await displayForTest();
  const desktop = await openDesktop();
  onTestFinished(() => desktop.end());
  const { windows, pictures } = desktop;
  let last: string | undefined;
  windows!.onFront((window) => (last = window?.title));
  const stays = spawn("xterm", ["-T", "Stays"], { stdio: "ignore" });
  onTestFinished(() => void stays.kill());
  await expect.poll(() => last).toBe("Stays");
  const quick = Array.from({ length: 12 }, (_, at) => spawn("xterm", ["-T", `Quick ${at}`], { stdio: "ignore" }));
  onTestFinished(() => quick.forEach((terminal) => void terminal.kill()));
  const titles = async () => (await windows!.all()).map(({ title }) => title);
  for (const terminal of quick) {
    await expect.poll(async () => (await titles()).some((title) => title.startsWith("Quick"))).toBe(true);
    const all = await windows!.all();
    terminal.kill();
    await Promise.all(all.map((window) => pictures!.take(window)));
  }
  await expect.poll(titles).toEqual(["Stays"]);
  await expect.poll(() => last).toBe("Stays");
  const window = (await windows!.front())!;
  stays.kill();
  await expect.poll(() => last).toBeUndefined();
  expect(await windows!.bringForward(window)).toBe(false);
});

test.skipIf(!isReady)("names that one display has given numbers get those of the next one there", async () => {
  await displayForTest();
  const first = await XServer.connect();
  onTestFinished(() => first.end());
  const names = Array.from({ length: 2000 }, (_, at) => `MORVANE_NAME_${at}`);
  await Promise.all(names.map((name) => first.atom(name)));
  await displayForTest();
  const second = await XServer.connect();
  onTestFinished(() => second.end());
  expect(await second.property(second.root, names.at(-1)!)).toHaveLength(0);
});

test("without a display there is nothing of other programs", async () => {
  const before = process.env["DISPLAY"];
  delete process.env["DISPLAY"];
  const desktop = await openDesktop();
  if (before !== undefined) process.env["DISPLAY"] = before;
  expect(Object.keys(desktop)).toEqual(["end"]);
});
