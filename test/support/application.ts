import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";

const host = "out/host/main.js";

export type Application = {
  /** What the host logged so far. */
  log: () => string;
  /** The page of the main window. */
  page: () => Promise<Page>;
  /** Waits for a page that isn't the application's own, by the begin of its address. */
  foreignPage: (begin: string) => Promise<Page>;
  /** Settles with the exit code. */
  ended: Promise<number | null>;
  /** As the system does when the user logs out. */
  end: () => Promise<number | null>;
  pid: number;
};

export function userFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "application-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
  return folder;
}

/** Runs the built application without a display, as a process of its own that ends with the test. */
export async function startApplication(folder: string, settings: Record<string, string> = {}): Promise<Application> {
  const child = spawn(process.execPath, [host, "--headless", "--control"], {
    stdio: ["ignore", "ignore", "pipe", "ipc"],
    env: { ...process.env, MORVANE_DESKTOP_USER_DATA_DIR: folder, ...settings },
  });
  let log = "";
  child.stderr?.on("data", (chunk) => (log += String(chunk)));
  const ended = once(child, "exit").then(([code]) => code as number | null);
  const end = () => (child.kill("SIGTERM"), ended);
  onTestFinished(() => void end());

  const ready = await Promise.race([once(child, "message"), ended]);
  if (!Array.isArray(ready)) throw new Error(`the application ended: ${log}`);
  const { browser: address } = ready[0] as { browser: string };
  const browser = await chromium.connectOverCDP(address);
  onTestFinished(() => browser.close());
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  return {
    log: () => log,
    page: async () => {
      const found = pages().find((page) => page.url().includes("/index.html"));
      if (!found) throw new Error("the main window shows no page");
      await found.emulateMedia({ reducedMotion: "reduce" });
      return found;
    },
    foreignPage: async (begin) => {
      const isIt = (page: Page) => page.url().startsWith(begin);
      await expect.poll(() => pages().some(isIt)).toBe(true);
      return pages().find(isIt) as Page;
    },
    ended,
    end,
    pid: child.pid ?? 0,
  };
}
