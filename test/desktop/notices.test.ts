import { spawn } from "node:child_process";
import { expect, onTestFinished, test } from "vitest";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { startApplication } from "#test/support/application.ts";
import { composerOf, signIn } from "#test/support/sign-in.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { noticesForTest } from "#test/support/notices.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { displayForTest, missing, sessionBusForTest } from "#test/support/virtual-desktop.ts";

test.skipIf(missing("Xvfb", "openbox", "xterm", "dbus-daemon"))(
  "a turn that ends behind another window brings one notice, which leads to its conversation",
  async () => {
    await sessionBusForTest();
    await displayForTest();
    const desktop = await openDesktop();
    onTestFinished(() => desktop.end());
    let front: string | undefined;
    desktop.windows?.onFront((window) => (front = window?.program));
    const { shown, press } = await noticesForTest();
    const home = await homeForTest({
      scenario: {
        name: "notices",
        agents: [{ id: "main", name: "Tolv", isMain: true }],
        turns: [{ repeat: true, steps: [{ hold: "answer" }, { say: "High tide is at two." }] }],
      },
    });
    const application = await startApplication(temporaryFolder(), home.settings, false);
    const page = await signIn(await application.page());
    const ask = async (text: string) => {
      await composerOf(page).fill(text);
      await composerOf(page).press("Enter");
      await home.world.holds.held("answer");
    };

    // In front of the user's eyes none comes.
    await ask("When is high tide?");
    home.world.holds.release("answer");
    await page.getByText("High tide is at two.").waitFor();
    await ask("And tomorrow?");
    await page.getByRole("button", { name: "New chat" }).first().click();
    const terminal = spawn("xterm", ["-T", "Other"], { stdio: "ignore" });
    onTestFinished(() => void terminal.kill());
    await expect.poll(() => front).toContain("xterm");
    home.world.holds.release("answer");
    await expect.poll(() => shown).toEqual(["Your agent is done"]);

    press(1);
    await page.getByText("And tomorrow?").first().waitFor();
    await expect.poll(() => front).not.toContain("xterm");
    expect(shown.length).toBe(1);
  },
);
