import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { SidecarManager } from "#main/transfer-tasks/sidecar-manager.ts";
import { sidecarProgram } from "#main/transfer-tasks/sidecar-program.ts";
import { isTerminal, sidecarTaskView, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import { deviceForTest } from "./device-for-test.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A running sidecar beside a device, with an empty folder on each side. */
export async function transferHome() {
  const [here, there, data] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  await mkdir(join(there, "in"));
  const { device, token, world } = await deviceForTest({ files: there });
  const manager = new SidecarManager({ folder: data, program: sidecarProgram });
  onTestFinished(() => manager.shutdown());
  const views = new Map<string, SidecarTaskView>();
  const watchers = new Set<() => void>();
  manager.hooks.onTaskUpdated = (task) => {
    const view = sidecarTaskView(task)!;
    views.set(view.id, view);
    for (const watcher of watchers) watcher();
  };
  await manager.start();
  const route = { deviceSn: device.sn, origin: `http://${device.host}:${device.port}`, apiPrefix: "" };
  const bound = { route, authToken: token };
  const enqueue = async (method: string, params: object) =>
    ((await manager.call(method, { ...bound, ...params })) as { taskId: string }).taskId;
  const until = (id: string, fits: (view: SidecarTaskView) => boolean) =>
    new Promise<SidecarTaskView>((resolve) => {
      const look = () => {
        const view = views.get(id);
        if (!view || !fits(view)) return;
        watchers.delete(look);
        resolve(view);
      };
      watchers.add(look);
      look();
    });
  const ended = (id: string) => until(id, ({ status }) => isTerminal(status));
  return { here, there, data, device, world, token, manager, views, bound, enqueue, until, ended };
}
