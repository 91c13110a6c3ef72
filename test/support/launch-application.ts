import { spawn } from "node:child_process";
import { once } from "node:events";
import { type Browser, chromium, type Page } from "playwright-core";

const host = "out/host/main.js";

export type Launched = {
  /** What the host logged so far. */
  log: () => string;
  browser: Browser;
  pages: () => Page[];
  /** Settles with the exit code. */
  ended: Promise<number | null>;
  /** As the system does when the user logs out. */
  end: () => Promise<number | null>;
  pid: number;
};

/** Runs the built application as a process of its own, without a display unless told otherwise. Whoever starts it ends it. */
export async function launchApplication(
  folder: string,
  settings: Record<string, string> = {},
  { nodeOptions = [], headless = true }: { nodeOptions?: string[]; headless?: boolean } = {},
): Promise<Launched> {
  const child = spawn(process.execPath, [...nodeOptions, host, ...(headless ? ["--headless"] : []), "--control"], {
    stdio: ["ignore", "ignore", "pipe", "ipc"],
    env: { ...process.env, MORVANE_DESKTOP_USER_DATA_DIR: folder, ...settings },
  });
  let log = "";
  child.stderr?.on("data", (chunk) => (log += String(chunk)));
  const ended = once(child, "exit").then(([code]) => code as number | null);
  const ready = await Promise.race([once(child, "message"), ended]);
  if (!Array.isArray(ready)) throw new Error(`the application ended: ${log}`);
  const { browser: address } = ready[0] as { browser: string };
  // Windows has no signals, and would end it at once. There it ends in order when its starter lets go of it.
  const askToEnd = () => {
    if (process.platform !== "win32") child.kill("SIGTERM");
    else if (child.connected) child.disconnect();
  };
  const browser = await chromium.connectOverCDP(address).catch((error: unknown) => {
    askToEnd();
    throw error;
  });
  return {
    log: () => log,
    browser,
    pages: () => browser.contexts().flatMap((context) => context.pages()),
    ended,
    end: async () => {
      askToEnd();
      return ended;
    },
    pid: child.pid ?? 0,
  };
}
