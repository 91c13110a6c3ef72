import { spawn } from "node:child_process";
import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { startCollector } from "#main/portable-memory/service/collector-process.ts";
import { MemoryService } from "#main/portable-memory/service/memory-service.ts";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { AccessibilityBus } from "#platform/linux/accessible.ts";
import { displayForTest, missing, sessionBusForTest } from "#test/support/virtual-desktop.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";

const SECRET = "correcthorse";

function start(program: string, given: string[], env: Record<string, string> = {}) {
  const child = spawn(program, given, { stdio: "ignore", env: { ...process.env, ...env } });
  onTestFinished(() => void child.kill());
}

/** The memory of this computer, and a user who types into a bank's page beside it. */
async function memoryBesideUser() {
  await displayForTest();
  await sessionBusForTest();
  const root = temporaryFolder();
  const said: string[] = [];
  const service = new MemoryService({
    root,
    log: (...what) => void said.push(what.join(" ")),
    pmLog: (line) => void said.push(line),
    fork: () => startCollector((line) => void said.push(line)),
    emit: () => {},
  });
  onTestFinished(() => service.end());
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
  const desktop = await openDesktop();
  onTestFinished(() => desktop.end());
  const { windows, input } = desktop;
  const goTo = async (title: string) => {
    await until(async () => (await windows!.all()).some((window) => window.title.startsWith(title)));
    await windows!.bringForward((await windows!.all()).find((window) => window.title.startsWith(title))!);
    await pause(700);
  };
  const type = async (text: string) => {
    for (const letter of text) {
      await input!.press([letter === "\n" ? "Enter" : letter === " " ? "Space" : letter]);
      await pause(30);
    }
  };
  const journal = () =>
    globSync(join(root, "accounts/ann/journal/*/*.jsonl"))
      .flatMap((file) => readFileSync(file, "utf8").split("\n").filter(Boolean))
      .map((line) => JSON.parse(line) as { type: string; app: string; title: string; text: string })
      .filter(({ type }) => type === "key");

  const pages = temporaryFolder();
  writeFileSync(
    join(pages, "bank.html"),
    "<title>Bank</title><input autofocus><input type=password><textarea></textarea>",
  );
  const browser = [
    "--no-sandbox",
    "--no-first-run",
    "--force-renderer-accessibility",
    `--user-data-dir=${pages}/profile`,
  ];
  const openBank = (...given: string[]) =>
    start(findBrowser()!, [...browser, ...given, `file://${pages}/bank.html`], { ACCESSIBILITY_ENABLED: "1" });
  openBank();
  return { service, root, said, windows: windows!, input: input!, goTo, type, journal, openBank };
}

const isReady = !missing("Xvfb", "openbox", "xterm", "dbus-daemon", "../libexec/at-spi-bus-launcher");

test.skipIf(!isReady)("real programs: words are kept, passwords never", async () => {
  const { service, root, said, windows, input, goTo, type, journal, openBank } = await memoryBesideUser();
  start("xterm", ["-T", "Prompt", "-e", "bash", "-c", "cat -; read -s secret; sleep 100"]);
  await goTo("Bank");
  // What is typed within two seconds of a password field may belong to it.
  await pause(2500);
  await type("my name");
  await input.press(["Tab"]);
  await type(SECRET);
  await input.press(["Tab"]);
  // As long as a busy browser hasn't told where the keys go, nothing is kept.
  await pause(1500);
  await type("a letter");
  await goTo("Prompt");
  await type("shell words");
  await pause(1000);
  await type("\n");
  await input.press(["Control", "D"]);
  await pause(300);
  await type(`${SECRET}\n`);
  // Its title is that of the ordinary window.
  openBank("--incognito");
  await until(async () => (await windows.all()).filter(({ title }) => title.startsWith("Bank")).length === 2);
  await pause(1500);
  await type(SECRET);
  await goTo("Prompt");
  await until(() => journal().length > 1);
  await input.press(["Control", "Shift", "F7"]);
  await until(() => service.snapshot().privacy);
  process.kill(service.collector.pid!, "SIGKILL");
  await until(() => service.snapshot().status === "paused" && service.collector.isRunning);
  await type(`${SECRET}\n`);
  expect(journal()).toMatchObject([
    { title: "Bank - Chromium", text: "my name[Tab]a letter" },
    { app: "XTerm", title: "Prompt", text: "shell words\n" },
  ]);
  expect(await service.prepareToQuit()).toBe(true);
  const files = globSync("**/*.*", { cwd: root }).map((file) => readFileSync(join(root, file), "utf8"));
  expect([...files, ...said].filter((text) => text.includes(SECRET))).toEqual([]);
});

test.skipIf(!isReady)("when programs can tell no more where the keys go, nothing is kept", async () => {
  const { input, goTo, type, journal, said } = await memoryBesideUser();
  await goTo("Bank");
  // What is typed within two seconds of a password field may belong to it.
  await pause(2500);
  await type("my name");
  const accessible = await AccessibilityBus.connect();
  process.kill((await accessible.pidOf("org.freedesktop.DBus"))!, "SIGKILL");
  await until(() => accessible.bus.life.ended);
  await input.press(["Tab"]);
  await type(SECRET);
  // A browser can end with its bus, and the next window would be given the keys.
  start("xterm", ["-T", "Prompt"]);
  await goTo("Prompt");
  await type("shell words");
  await until(() => journal().length > 1);
  expect(journal()).toMatchObject([{ text: "my name" }, { text: "shell words" }]);
  expect(said.filter((line) => line.includes("the texts of other programs"))).toHaveLength(1);
});
