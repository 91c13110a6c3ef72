import { execFile } from "node:child_process";
import { readFileSync } from "node:fs";
import { promisify } from "node:util";

const KEPT_MS = 5000;

/** Whether a process is this application or was begun by it: its windows are closed to agents. */
export class OwnProcesses {
  #parents: ReadonlyMap<number, number> = new Map();
  #readAt = -Infinity;

  async has(pid: number): Promise<boolean> {
    for (let at = pid; at > 1;) {
      if (at === process.pid) return true;
      const parent = await this.#parentOf(at);
      if (parent === undefined || parent === at) return false;
      at = parent;
    }
    return false;
  }

  async #parentOf(pid: number): Promise<number | undefined> {
    if (process.platform === "linux") {
      try {
        const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
        return Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[1]);
      } catch {
        return undefined;
      }
    }
    if (process.platform === "win32") return undefined;
    if (Date.now() - this.#readAt > KEPT_MS) {
      const { stdout } = await promisify(execFile)("/bin/ps", ["-axo", "pid=,ppid="]);
      const rows = stdout.split("\n").map((line) => line.trim().split(/\s+/).map(Number));
      this.#parents = new Map(rows.map(([one = 0, parent = 0]) => [one, parent]));
      this.#readAt = Date.now();
    }
    return this.#parents.get(pid);
  }
}
