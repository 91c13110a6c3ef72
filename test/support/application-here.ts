import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { AppDoor } from "#main/generated-apps/door.ts";
import { startHost } from "#main/host.ts";
import { startShell } from "#platform/chromium/start-shell.ts";
import type { ShellWindow } from "#platform/shell.ts";
import { root } from "#tools/build.ts";

type OpenedWindow = { window: ShellWindow; page: Page };

/** The application without a display, within the process of the test and with pages of its own. */
export async function startApplicationHere(folder: string, pages: string, settings: Record<string, string>) {
  const log: string[] = [];
  const told = (_level: string, message: string, detail?: unknown) =>
    void log.push(`${message} ${detail instanceof Error ? detail.message : ""}`);
  const appDoor = await AppDoor.open(told);
  const shell = await startShell({
    hosts: appDoor.hosts,
    folder,
    name: "Test",
    headless: true,
    debugging: true,
    bridge: readFileSync(join(root, "out/bridge/bridge.js"), "utf8"),
  });
  const host = startHost({
    shell,
    folder,
    settings,
    edition: "",
    locale: "en",
    installedPages: pages,
    log: told,
    appDoor,
  });
  shell.serve("/", host.bundles.serve);
  const browser = await chromium.connectOverCDP(shell.browser.debugging ?? "");
  return {
    log,
    async open(): Promise<OpenedWindow> {
      const opened = browser.contexts()[0]?.waitForEvent("page");
      const window = host.windows.open({ role: "main", address: "/index.html" });
      return { window, page: (await opened) as Page };
    },
    async end() {
      await browser.close();
      await shell.end();
    },
  };
}
