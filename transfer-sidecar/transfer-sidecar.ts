import { parseArgs } from "node:util";
import { waitAtMost } from "#shared/within-time.ts";
import { commandsOf, VERSION } from "./commands.ts";
import { trustDiskOf } from "./quick-disk.ts";
import { Server } from "./server.ts";
import { openStore, type Store } from "./store.ts";
import { Tasks } from "./tasks.ts";

/**
 * Moves the bytes of all uploads and downloads, in a process of its own, so that neither pages nor host feel it. It keeps
 * its tasks in a folder that only one such process can have at a time, and ends with whoever started it.
 */
const { values } = parseArgs({ options: { port: { type: "string" }, "data-dir": { type: "string" } } });
const token = process.env["QT_TOKEN"];
const folder = values["data-dir"];
if (!token || !folder) {
  process.stderr.write("QT_TOKEN and --data-dir are needed\n");
  process.exit(2);
}
// What comes from the user's device is for nobody else on this computer.
process.umask(0o077);
// A fault in one task must not end the others.
process.on("uncaughtException", (error) => process.stderr.write(`[sidecar] ${error.stack ?? String(error)}\n`));

let store: Store;
try {
  store = openStore(folder, () => process.stderr.write(`[sidecar] damaged tasks were set aside in ${folder}\n`));
} catch (error) {
  process.stderr.write(`[sidecar] the tasks in ${folder} can't be used: ${String(error)}\n`);
  process.exit(3);
}
trustDiskOf(folder);
const server = new Server(token);
const tasks = new Tasks(store, {
  onUpdated: (task) => server.tell("task.updated", { task }),
  onRemoved: (taskId) => server.tell("task.removed", { taskId }),
});

let ending: Promise<unknown> | undefined;
const end = () =>
  void (ending ??= waitAtMost(2000, tasks.end())
    .catch(() => {})
    // A plain exit waits for each thread, also for those that a lost drive holds, and the next process for the tasks.
    .then(() => process.kill(process.pid, "SIGKILL")));
process.stdin.on("end", end).on("close", end).on("error", end).resume();
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, end);

const port = await server.listen(commandsOf(tasks, (fileRouteId) => server.originOf(fileRouteId)));
process.stdout.write(`${JSON.stringify({ event: "ready", port, version: VERSION })}\n`);
