import { globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { dayOf, dayPaths } from "#main/portable-memory/journal/places.ts";
import { startApplication } from "#test/support/application.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { signIn } from "#test/support/sign-in.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import { accessibleBusForTest, displayForTest, missing } from "#test/support/virtual-desktop.ts";

test.skipIf(missing("Xvfb", "openbox", "dbus-daemon", "../libexec/at-spi-bus-launcher"))(
  "one switch, and the day lies on the device",
  async () => {
    // Where nothing can be noted, the memory goes off again.
    await displayForTest();
    await accessibleBusForTest();
    const keep = temporaryFolder();
    const home = await homeForTest({ keep });
    const folder = temporaryFolder();
    const application = await startApplication(folder, home.settings);
    const page = await signIn(await application.page());
    const accounts = () => globSync(join(folder, "portable-memory/accounts/*"));
    await until(() => accounts().length === 1);
    const [ts, note] = [Date.now(), "The tide turns at six."];
    const { journal } = dayPaths(accounts()[0]!, dayOf(ts))!;
    mkdirSync(dirname(journal), { recursive: true });
    const event = { seq: 1, ts, type: "copy", app: "Browser", title: "Tides", text: note, device_mono: 0 };
    writeFileSync(journal, `${JSON.stringify(event)}\n`);

    // Keys for the whole workspace come with what the first screen does without.
    await page.getByRole("button", { name: "Search chats" }).waitFor();
    await page.keyboard.press("Control+,");
    await page.getByRole("button", { name: "Memory" }).click();
    await page.getByRole("button", { name: "Start taking notes" }).click();
    await page.getByText("All your days are there.").waitFor();
    const [copy] = globSync(join(keep, "**/daily-trace/*/*/*/*.md"));
    expect(readFileSync(copy!, "utf8")).toContain(note);

    // Whoever has stopped the device's folder is asked before it opens again.
    await page.getByRole("button", { name: "Devices" }).click();
    await page.getByRole("button", { name: "Study", exact: true }).click();
    await page.getByRole("button", { name: "Obsidian" }).click();
    await page.getByRole("switch", { name: "Let programs use its files" }).click();
    await page.getByRole("switch", { name: "Let programs use its files", checked: false }).waitFor();
    await page.getByRole("button", { name: "Memory" }).click();
    // A copy that was due just then has found it out by itself.
    const now = page.getByRole("button", { name: "Copy now" });
    const refusal = page.getByText("You’ve turned off the network folder on Study");
    await now.or(refusal).first().waitFor();
    await until(async () => {
      if (await now.isVisible()) await now.click({ timeout: 5000 }).catch(() => {});
      return refusal.isVisible();
    });
    await page.getByRole("button", { name: "Allow and copy" }).click();
    await page.getByText("All your days are there.").waitFor();

    await page.getByRole("button", { name: "Apps that you choose" }).click();
    await page.getByRole("textbox", { name: "Search apps" }).fill("brow");
    await page.getByRole("button", { name: "Exclude Browser" }).press("Enter");
    await page.getByRole("button", { name: "Note Browser again" }).waitFor();
  },
);
