import { exec, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { startDesk } from "#test/shell/desk.ts";
import { openPanel } from "#test/support/panel.ts";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { displayForTest, missing, sessionBusForTest } from "#test/support/virtual-desktop.ts";

test.skipIf(missing("Xvfb", "openbox", "xterm", "dbus-daemon"))(
  "with an icon in a panel the application lives on without a window, and comes back by icon, key and address",
  async () => {
    await displayForTest();
    await sessionBusForTest();
    const { application, page, folder } = await signedInApplication({}, {}, false);
    const user = await openDesktop();
    onTestFinished(() => user.end());
    const panel = await openPanel();
    const ours = async () => (await user.windows!.all()).filter(({ program }) => program.includes("chrom"));
    const isInFront = async () => (await user.windows!.front())?.program.includes("chrom");

    const openTerminal = async (name: string) => {
      const terminal = spawn("xterm", ["-T", name], { stdio: "ignore" });
      onTestFinished(() => void terminal.kill());
      await expect.poll(async () => (await user.windows!.front())?.title).toBe(name);
    };
    // The key brings a window there that stands behind another one. It is asked of the system while the application starts.
    await expect.poll(() => page.evaluate("desktop.shortcuts.getGlobalShortcut()")).not.toBeNull();
    await openTerminal("over it");
    await user.input!.press(["Control", "Shift", "K"]);
    await expect.poll(isInFront).toBe(true);

    await page.close();
    await expect.poll(async () => (await ours()).length).toBe(0);
    await panel.click();
    await expect.poll(isInFront).toBe(true);

    const entry = readFileSync(join(folder, "data/applications/morvanedesktop.desktop"), "utf8");
    const opener = /^Exec=(.*) %u$/m.exec(entry)?.[1];
    const ways = {
      key: () => user.input!.press(["Control", "Shift", "K"]),
      address: () => promisify(exec)(`${opener} morvanedesktop://open`),
    };
    for (const [name, comeBack] of Object.entries(ways)) {
      await openTerminal(name);
      await comeBack();
      await expect.poll(isInFront).toBe(true);
    }

    const quit = (await panel.lines()).at(-1)!;
    await panel.press(quit[0]);
    expect(await application.ended).toBe(0);
  },
);

test.skipIf(missing("Xvfb", "openbox", "xterm"))(
  "a window knows when another program has come to the front",
  async () => {
    await displayForTest();
    await using desk = await startDesk({ headless: false });
    const window = await desk.open();
    await expect.poll(() => window.state.focused).toBe(true);
    const terminal = spawn("xterm", { stdio: "ignore" });
    onTestFinished(() => void terminal.kill());
    await expect.poll(() => window.state.focused).toBe(false);
    terminal.kill();
    await expect.poll(() => window.state.focused).toBe(true);

    // Whoever asks at once is told the truth also while the window is being moved.
    const user = await openDesktop();
    onTestFinished(() => user.end());
    const other = spawn("xterm", ["-T", "over it"], { stdio: "ignore" });
    onTestFinished(() => void other.kill());
    const { bounds } = window.state;
    const comesToFront = async () => {
      window.setBounds({ ...bounds, width: window.state.bounds.width - 1 });
      return (await user.windows!.front())?.title;
    };
    await expect.poll(comesToFront).toBe("over it");
    await desk.shell.native.notifications!.refreshFocus();
    expect(window.state.focused).toBe(false);
  },
);
