import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import manifest from "../package.json" with { type: "json" };
import { type Application, startApplication } from "./support/application.ts";
import { processes } from "./support/processes.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

/** As in a terminal whose session has ended, with a language that isn't set for everything. */
const WORN_TERMINAL = { TMPDIR: "/nowhere/session", LC_ALL: "", LC_MESSAGES: "", LANG: "zh_CN.UTF-8" };

const launch = (settings: Record<string, string>, ...more: string[]) =>
  spawnSync(process.execPath, ["out/host/main.js", "--headless", ...more], {
    encoding: "utf8",
    env: { ...process.env, ...settings },
  });

const processesOf = (folder: string) => processes().filter(({ command }) => command.includes(folder));

/** What the page may use of the computer, without a question of the browser for the rest. */
const permissionsOf = (page: Page) =>
  page.evaluate(async () => {
    const names = ["microphone", "notifications", "clipboard-write", "camera", "geolocation", "idle-detection"];
    const asked = names.map((name) => navigator.permissions.query({ name: name as PermissionName }));
    return (await Promise.all(asked)).map(({ state }, at) => `${names[at]} ${state}`);
  });

/** A frame, a foreign page and another window of the browser get no way to the host. */
async function expectNoWayAround(application: Application, page: Page): Promise<void> {
  const address = page.url();
  const inFrame = await page.evaluate(async () => {
    const frame = document.createElement("iframe");
    frame.src = "/index.html";
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener("load", resolve));
    return typeof (frame.contentWindow as unknown as { desktop: unknown }).desktop;
  });
  expect(inFrame).toBe("undefined");

  const opened = await page.evaluate(() => {
    const window = globalThis.open("file:///etc/passwd?token=s3cr3t");
    location.href = "javascript:void(0)";
    location.assign("data:text/html,secret-page");
    return window === null;
  });
  expect(opened).toBe(true);
  await expect.poll(application.log).toContain("[shell:openExternal] rejected unsupported window-open url");
  expect(page.url()).toBe(address);
  expect(application.log()).not.toMatch(/s3cr3t|secret-page/);
}

test("the application opens its window on the welcome page, keeps others out, runs once, and leaves nothing behind", async () => {
  const folder = temporaryFolder();
  const application = await startApplication(folder, WORN_TERMINAL);
  const page = await application.page();
  await page.waitForURL("**/index.html#/onboarding/welcome");
  await page.waitForFunction(() => document.documentElement.lang === "zh-CN");
  expect(await page.title()).toBe("Morvane Tolv");
  expect(readdirSync(folder)).toContain("browser");

  const facts = await page.evaluate(async () => ({
    role: globalThis.desktop?.window?.role,
    version: await globalThis.desktop?.getVersion?.(),
  }));
  expect(facts).toEqual({ role: "main", version: manifest.version });
  expect(await permissionsOf(page)).toEqual([
    "microphone granted",
    "notifications granted",
    "clipboard-write granted",
    "camera denied",
    "geolocation denied",
    "idle-detection denied",
  ]);

  await expectNoWayAround(application, page);

  const second = launch({ MORVANE_DESKTOP_USER_DATA_DIR: folder }, "--some-argument");
  expect([second.status, second.stdout]).toEqual([0, ""]);
  expect(await (await application.page()).evaluate(() => document.visibilityState)).toBe("visible");

  expect(await application.end()).toBe(0);
  await expect.poll(() => processesOf(folder)).toEqual([]);
});

test.each([
  [{ MORVANE_DESKTOP_USER_DATA_DIR: "relative/folder" }, "MORVANE_DESKTOP_USER_DATA_DIR"],
  [{ MORVANE_BROWSER: "/nowhere/browser" }, "/nowhere/browser"],
])("an application that can't start ends and says why: %s", (settings, reason) => {
  const { status, stderr } = launch({ MORVANE_DESKTOP_USER_DATA_DIR: temporaryFolder(), ...settings });
  expect(status).toBe(1);
  expect(stderr).toContain(reason);
});

test("an application whose starter is gone before its window stands doesn't stay behind", async () => {
  const host = spawn(process.execPath, ["out/host/main.js", "--headless"], {
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    env: { ...process.env, MORVANE_DESKTOP_USER_DATA_DIR: temporaryFolder() },
  });
  onTestFinished(() => void host.kill());
  host.disconnect();
  expect(await once(host, "exit")).toEqual([0, null]);
});
