import { readdir, readFile } from "node:fs/promises";
import { ParentProcesses } from "../parent-processes.ts";

const SOUND_PROCESS = "--utility-sub-type=audio.mojom.AudioService";

/**
 * A browser goes on talking to the sound server that has ended, and then hears and plays nothing any more. It starts this
 * process of its own again by itself, which finds the new one.
 */
export async function renewBrowserSound(): Promise<void> {
  const parents = new ParentProcesses();
  for (const name of await readdir("/proc")) {
    if (!/^\d+$/.test(name)) continue;
    const command = await readFile(`/proc/${name}/cmdline`, "utf8").catch(() => "");
    if (command.includes(SOUND_PROCESS) && (await parents.isBelow(Number(name), process.pid))) {
      process.kill(Number(name), "SIGKILL");
    }
  }
}
