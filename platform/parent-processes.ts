import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";

const KEPT_MS = 5000;
const MOST_PARENTS = 50;

/** Windows tells this only to native code. */
const TELLS = ["processes.worker.js", "windows/processes.worker.ts"].map((name) => join(import.meta.dirname, name));

async function listed(): Promise<ReadonlyMap<number, number>> {
  const run = promisify(execFile);
  const command: [string, string[]] =
    process.platform === "win32"
      ? [process.execPath, TELLS.filter((file) => existsSync(file)).slice(0, 1)]
      : ["/bin/ps", ["-axo", "pid=,ppid="]];
  const { stdout } = await run(...command, { maxBuffer: 10_000_000, windowsHide: true });
  const rows = stdout.split("\n").map((line) => line.trim().split(/\s+/).map(Number));
  return new Map(rows.map(([pid = 0, parent = 0]) => [pid, parent]));
}

/** Who has started whom on this computer. */
export class ParentProcesses {
  #parents: ReturnType<typeof listed> | undefined;
  #readAt = -Infinity;

  /** Whether a process is the other one, or was started by it, over whatever others. */
  async isBelow(pid: number, ancestor: number): Promise<boolean> {
    for (let [at, steps] = [pid, 0]; at > 1 && steps < MOST_PARENTS; steps++) {
      if (at === ancestor) return true;
      const parent = await this.#parentOf(at);
      if (parent === undefined || parent === at) return false;
      at = parent;
    }
    return false;
  }

  async #parentOf(pid: number): Promise<number | undefined> {
    if (process.platform === "linux") {
      const stat = await readFile(`/proc/${pid}/stat`, "utf8").catch(() => "");
      // The name stands in brackets, and may hold some itself.
      return stat ? Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ", 2)[1]) : undefined;
    }
    if (!this.#parents || performance.now() - this.#readAt > KEPT_MS) {
      this.#parents = listed();
      this.#readAt = performance.now();
    }
    return (await this.#parents).get(pid);
  }
}
