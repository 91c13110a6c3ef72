import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/transfer.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import {
  type CenterTask,
  ensureTaskRunContext,
  NotConnectedError,
  useTaskCenterStore,
} from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { taskCenterErrorToastKey } from "#src/utils/task-center-errors/index.ts";

export type TaskAction = "pause" | "resume" | "retry" | "cancel" | "remove";

/** Says in the user's words why something couldn't be done. The raw failure is for the log. */
export function tellTransferFailure(error: unknown): void {
  console.warn("[task-center]", error);
  const key = error instanceof NotConnectedError ? "transfer:notConnected" : taskCenterErrorToastKey(error);
  notify.error(t(key ?? "transfer:actionFailed"), { id: "task-center" });
}

async function onDevice({ id }: CenterTask, action: TaskAction): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new NotConnectedError();
  const calls = {
    pause: client.pauseTask,
    resume: client.resumeTask,
    retry: client.retryTask,
    cancel: client.cancelTask,
    remove: client.removeTask,
  };
  await calls[action](id);
  // Another device may be in use by now.
  if (getCurrentLocalServerClient() === client) useTaskCenterStore.getState().syncBackgroundTasks(client);
}

/** Shows where a download lies: the folder that it was, or the first of its files that is still there. */
export async function revealDownload({ children, childrenTotal, localPath }: CenterTask): Promise<void> {
  const { pathExists, showItemInFolder } = desktop()?.files ?? {};
  const [first] = children;
  const places = children.flatMap((child) => child.localPath ?? []);
  const inside = first?.path.indexOf("/") ?? -1;
  if (first?.localPath && childrenTotal > 1 && inside > 0)
    places.unshift(first.localPath.slice(0, inside - first.path.length));
  if (localPath && children.length < Math.max(childrenTotal, 1)) places.push(localPath);
  for (const place of places)
    // oxlint-disable-next-line no-await-in-loop -- the first that is there is enough
    if (!pathExists || (await pathExists(place))) return showItemInFolder?.(place);
  notify.error(t("transfer:filesGone"), { id: "task-center" });
}

async function act(task: CenterTask, action: TaskAction): Promise<void> {
  if (task.type === "task") return onDevice(task, action);
  const { pauseTask, cancelTask, removeTask, resumeTask, retryTask } = useTaskCenterStore.getState();
  if (action === "pause") return pauseTask(task.id);
  if (action === "cancel") return cancelTask(task.id);
  if (action === "remove") return removeTask(task.id);
  const context = await ensureTaskRunContext(task.deviceSn);
  return action === "resume" ? resumeTask(task.id, context) : retryTask(task.id, context);
}

export const runTaskAction = (task: CenterTask, action: TaskAction): Promise<void> =>
  act(task, action).catch(tellTransferFailure);
