import { SidecarManager } from "#main/transfer-tasks/sidecar-manager.ts";
import { sidecarProgram } from "#main/transfer-tasks/sidecar-program.ts";
import { isTerminal, sidecarTaskView, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import type { TestClient } from "#sim/device/test-client.ts";

/** A running sidecar with its tasks in this folder, and what a test asks of it. Whoever opens it ends the manager. */
export async function openTransfers(
  folder: string,
  { device, token }: Pick<TestClient, "device" | "token">,
  program = sidecarProgram,
) {
  const manager = new SidecarManager({ folder, program });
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
  return { manager, views, bound, enqueue, until, ended };
}
