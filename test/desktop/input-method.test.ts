import { execFileSync, spawn } from "node:child_process";
import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { startCollector } from "#main/portable-memory/service/collector-process.ts";
import { MemoryService } from "#main/portable-memory/service/memory-service.ts";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { accessibleBusForTest, displayForTest, missing } from "#test/support/virtual-desktop.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";

/** Enter sends what stands in the field. */
const chat = `<title>Ann</title><meta charset=utf-8><ol></ol><textarea onkeydown="
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault();
  document.querySelector('ol').append(Object.assign(document.createElement('li'), { textContent: value }));
  value = ''"></textarea>`;

const needed = ["Xvfb", "openbox", "xterm", "dbus-daemon", "../libexec/at-spi-bus-launcher"];

test.skipIf(missing(...needed, "ibus-daemon", "../libexec/ibus-engine-libpinyin"))(
  "the day has the words of an input method, though the chat was left as soon as they were sent",
  async () => {
    await displayForTest();
    await accessibleBusForTest();
    const home = temporaryFolder();
    const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: home, GSETTINGS_BACKEND: "memory" };
    const start = (program: string, given: string[], more: Record<string, string> = {}) => {
      const child = spawn(program, given, { stdio: "ignore", env: { ...env, ...more } });
      onTestFinished(() => void child.kill());
    };
    const engine = (...chosen: string[]) => {
      try {
        return execFileSync("ibus", ["engine", ...chosen], { env, encoding: "utf8", stdio: "pipe" }).trim();
      } catch {
        return undefined;
      }
    };
    start("ibus-daemon", ["--xim", "--panel", "disable", "--emoji-extension", "disable"]);
    const root = temporaryFolder();
    const fork = () => startCollector(() => {});
    const service = new MemoryService({ root, log: () => {}, pmLog: () => {}, fork, emit: () => {} });
    onTestFinished(() => service.end());
    await service.resumeForAccount("ann");
    await service.setEnabled(true);
    const desktop = await openDesktop();
    onTestFinished(() => desktop.end());
    const { windows, texts, input } = desktop;

    writeFileSync(join(home, "chat.html"), chat);
    const browser = ["--no-sandbox", "--no-first-run", "--force-renderer-accessibility", "--gtk-version=3"];
    start(findBrowser()!, [...browser, `--user-data-dir=${home}/profile`, `file://${home}/chat.html`], {
      ACCESSIBILITY_ENABLED: "1",
      GTK_IM_MODULE: "ibus",
    });
    start("xterm", ["-T", "Prompt"]);
    const find = async (title: string) => (await windows!.all()).find((window) => window.title.startsWith(title));
    const goTo = async (title: string) => {
      await until(async () => (await find(title)) !== undefined);
      await windows!.bringForward((await find(title))!);
    };
    await goTo("Prompt");
    await goTo("Ann");
    const fields = async () =>
      (await texts!.elements((await find("Ann"))!, 3000)).elements.filter(({ role }) => role === "entry");
    await until(async () => (await fields()).length > 1);
    const { bounds } = (await fields()).at(-1)!;
    await input!.click({ x: bounds.x + 20, y: bounds.y + 10 }, "left", 1);
    await until(() => {
      engine("libpinyin");
      return engine() === "libpinyin";
    });
    const written = async () => (await fields()).at(-1)?.value ?? "";
    const press = async (keys: string) => {
      for (const key of [...keys.split(""), "Space"]) {
        await input!.press([key]);
        await pause(60);
      }
    };
    // The field has it a moment after it was chosen, and until then the letters themselves.
    await until(async () => {
      await press("ni");
      await pause(500);
      return /\p{Script=Han}/u.test(await written());
    });
    await until(async () => {
      await input!.press(["Control", "A"]);
      await input!.press(["Delete"]);
      return (await written()) === "";
    });
    for (const [keys, words] of [
      ["nihao", "你好"],
      ["zhongguo", "你好中国"],
    ] as const) {
      await press(keys);
      // A busy computer needs its time for them.
      await until(async () => (await written()) === words);
    }
    await input!.press(["Enter"]);
    await pause(70);
    await goTo("Prompt");
    const day = () =>
      globSync(join(root, "accounts/ann/journal/*/*.jsonl"))
        .map((file) => readFileSync(file, "utf8"))
        .join("\n");
    await until(() => day().includes("你好中国"));
    expect(day()).toContain('"title":"Ann - Chromium"');
  },
);
