import { setTimeout as pause } from "node:timers/promises";
import type { Browser, Page } from "playwright-core";
import { type Inspector, inspectorOfPage, inspectorOfProcess, valueOf } from "./inspector.ts";
import { watchTimers } from "./live-timers.ts";
import { memoryOf } from "./memory.ts";

/** What one side of the application holds. */
export type Side = {
  memory: () => Promise<number>;
  /** Timers, listeners and sockets that live on. */
  alive: () => Promise<string[]>;
};

/** What the host has to be started with to be read. */
export const HOST_OPTIONS = ["--inspect=127.0.0.1:0", `--import=${new URL("watch-host.ts", import.meta.url).href}`];

const SOCKETS = "process.getActiveResourcesInfo().filter((name) => name !== 'Timeout')";
const OWN_TIME = "(({ user, system }) => (user + system) / 1e6)(process.cpuUsage())";
/** What lives as long as the page. */
const GLOBALS = ["window", "document", "document.documentElement", "document.body", "navigator.connection"];

/** What was done last has an end by then, and the caret stands still. */
const SETTLE_MS = 12_000;

/** Reads the host and its main page, which has to be loaded anew after this. */
export async function openReadings(browser: Browser, page: Page, log: string) {
  const host = await inspectorOfProcess(log);
  const inPage = inspectorOfPage(await page.context().newCDPSession(page));
  const all = await browser.newBrowserCDPSession();
  await page.addInitScript(watchTimers);

  const sideOf = (inspector: Inspector, others: () => Promise<string[]>): Side => ({
    memory: () => memoryOf(inspector),
    alive: async () => [...(await valueOf<string[]>(inspector, "liveTimers()")), ...(await others())],
  });

  async function processorSeconds() {
    const { processInfo } = await all.send("SystemInfo.getProcessInfo");
    const pages = processInfo.filter(({ type }) => type === "renderer").map(({ cpuTime }) => cpuTime);
    return { host: await valueOf<number>(host, OWN_TIME), pages: pages.reduce((sum, time) => sum + time, 0) };
  }

  return {
    page: sideOf(inPage, async () => (await Promise.all(GLOBALS.map((name) => listenersOf(inPage, name)))).flat()),
    host: sideOf(host, () => valueOf(host, SOCKETS)),
    /** How much of one processor host and pages take while nobody does anything, in per cent. */
    async idle(seconds: number): Promise<{ host: number; pages: number }> {
      await pause(SETTLE_MS);
      const before = await processorSeconds();
      const begun = performance.now();
      await pause(seconds * 1000);
      const after = await processorSeconds();
      const share = (side: "host" | "pages") => ((after[side] - before[side]) / (performance.now() - begun)) * 100_000;
      return { host: share("host"), pages: share("pages") };
    },
    close: host.close,
  };
}

/** The listeners of an object, by the place of their code. */
async function listenersOf({ send }: Inspector, expression: string): Promise<string[]> {
  const { result } = (await send("Runtime.evaluate", { expression })) as { result: { objectId?: string } };
  if (!result.objectId) return [];
  const { listeners } = await send("DOMDebugger.getEventListeners", { objectId: result.objectId });
  await send("Runtime.releaseObject", { objectId: result.objectId });
  return (listeners as { type: string; lineNumber: number; columnNumber: number }[]).map(
    ({ type, lineNumber, columnNumber }) => `${expression} hears ${type} at ${lineNumber + 1}:${columnNumber + 1}`,
  );
}
