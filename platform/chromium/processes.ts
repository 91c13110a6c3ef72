import { readFile } from "node:fs/promises";
import { count, finite, list, record, text } from "#shared/readers.ts";
import type { BrowserProcess } from "../services.ts";
import type { Browser } from "./browser.ts";

const answer = record({ processInfo: list(record({ type: text(64), id: count, cpuTime: finite })) });

const kindOf = (type: string): BrowserProcess["kind"] =>
  /^renderer$/i.test(type) ? "renderer" : /^gpu/i.test(type) ? "gpu" : /^browser$/i.test(type) ? "browser" : "utility";

/** Pages of memory, as Linux counts them. */
const PAGE_KIB = 4;
async function memoryOf(pid: number): Promise<number | undefined> {
  if (process.platform !== "linux") return undefined;
  const [, resident] = (await readFile(`/proc/${pid}/statm`, "utf8").catch(() => "")).split(" ").map(Number);
  return resident && resident * PAGE_KIB;
}

/** The browser's own processes, and what they use. */
export async function browserProcesses(browser: Browser): Promise<BrowserProcess[]> {
  const { processInfo = [] } = answer(await browser.send("SystemInfo.getProcessInfo")) ?? {};
  return Promise.all(
    processInfo.map(async ({ type, id: pid, cpuTime: cpuSeconds }) => {
      const memoryKib = await memoryOf(pid);
      return { kind: kindOf(type), pid, cpuSeconds, ...(memoryKib && { memoryKib }) };
    }),
  );
}
