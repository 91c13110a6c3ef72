import { readdirSync, readFileSync } from "node:fs";
import type { Browser } from "playwright-core";

/** Linux counts in hundredths of a second. */
const TICK_MS = 10;

/** How long the processor has worked for each running process, with its parent. */
function processes(): Map<number, { parent: number; ms: number }> {
  const found = new Map<number, { parent: number; ms: number }>();
  for (const name of readdirSync("/proc").filter((one) => /^\d+$/.test(one))) {
    try {
      // The program's name may have spaces and brackets of its own.
      const fields = readFileSync(`/proc/${name}/stat`, "utf8").split(") ").at(-1)!.split(" ").map(Number);
      found.set(Number(name), { parent: fields[1]!, ms: (fields[11]! + fields[12]!) * TICK_MS });
    } catch {
      // It has just ended.
    }
  }
  return found;
}

/** What a process and all that it has started have made the processor do since they began, in milliseconds. */
export function workBelow(pid: number): number {
  const all = processes();
  const isBelow = (one: number): boolean => one === pid || (all.has(one) && isBelow(all.get(one)!.parent));
  return [...all].reduce((sum, [one, { ms }]) => (isBelow(one) ? sum + ms : sum), 0);
}

/** The process that draws no page itself, but has started all others of a browser. */
export async function firstProcessOf(browser: Browser): Promise<number> {
  const inspector = await browser.newBrowserCDPSession();
  const { processInfo } = await inspector.send("SystemInfo.getProcessInfo");
  return processInfo.find(({ type }) => type === "browser")?.id ?? Number.NaN;
}
