import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { ask, signIn } from "./support/sign-in.ts";
import { PATIENCE } from "./support/pages.ts";
import { expectNothingUnknown } from "./support/simulated-home.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

type Ready = { url?: string; control?: string; browser?: string; accounts: unknown[]; devices: unknown[] };

/** Runs the command as a user does, with a home folder of its own, and waits for its ready line. */
async function start(...options: string[]) {
  const folder = temporaryFolder();
  const child = spawn(process.execPath, ["tools/start.ts", ...options], {
    stdio: ["ignore", "pipe", "ignore"],
    env: {
      ...process.env,
      MORVANE_DESKTOP_USER_DATA_DIR: join(folder, "data"),
      MORVANE_SIMULATED_HOME_DIR: join(folder, "home"),
    },
  });
  onTestFinished(async () => {
    if (child.exitCode === null && child.kill("SIGTERM")) await once(child, "exit");
  });
  for await (const line of createInterface(child.stdout)) {
    if (line.startsWith("ready ")) return { child, ready: JSON.parse(line.slice(6)) as Ready };
  }
  throw new Error("It ended before it was ready");
}

test("the pages are served with a home that can be steered, until Ctrl-C", async () => {
  const { child, ready } = await start("--web", "--port", "0", "--control");
  expect(ready).toMatchObject({ accounts: [{ region: "CN" }, { region: "Global" }], devices: [{}, {}, {}, {}] });
  expect(await (await fetch(ready.url ?? "")).text()).toContain("<title>Morvane Tolv</title>");
  expect(await (await fetch(new URL("log", ready.control))).json()).toEqual([]);
  child.kill("SIGINT");
  expect(await once(child, "exit")).toEqual([0, null]);
  await expect(fetch(ready.url ?? "")).rejects.toThrow("fetch failed");
});

test("the desktop application starts without a display, and leads a newcomer to the first answer", async () => {
  const scenario = join(temporaryFolder(), "scenario.json");
  writeFileSync(scenario, JSON.stringify({ name: "first day", agents: [{ id: "main", name: "Tolv" }], turns: [] }));
  const { child, ready } = await start("--headless", "--control", "--scenario", scenario);
  const browser = await chromium.connectOverCDP(ready.browser ?? "");
  browser.contexts()[0]?.setDefaultTimeout(PATIENCE);
  const welcome = browser.contexts()[0]?.pages()[0];
  await welcome?.waitForURL(/#\/onboarding\/welcome/);
  expect(await welcome?.evaluate(() => globalThis.desktop?.window?.role)).toBe("main");
  if (!welcome) throw new Error("no window");
  const page = await signIn(welcome);
  await ask(page, "Good morning");
  await page.getByText("You said: Good morning").waitFor();
  await expectNothingUnknown(ready.control ?? "");
  await browser.close();
  child.kill("SIGINT");
  expect(await once(child, "exit")).toEqual([0, null]);
  await expect(fetch(ready.browser ?? "")).rejects.toThrow("fetch failed");
});

test("the application ends when its starter was killed", async () => {
  const { child, ready } = await start("--headless", "--control");
  child.kill("SIGKILL");
  await expect
    .poll(() =>
      fetch(ready.browser ?? "").then(
        () => "runs",
        () => "ended",
      ),
    )
    .toBe("ended");
});
