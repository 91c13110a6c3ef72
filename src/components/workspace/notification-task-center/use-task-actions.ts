import { snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { i18n, t } from "#src/i18n/transfer.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { makeFolderAgain } from "#src/stores/device-files/file-operations.ts";
import {
  type CenterTask,
  ensureTaskRunContext,
  NotConnectedError,
  useTaskCenterStore,
} from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { taskCenterErrorToastKey } from "#src/utils/task-center-errors/index.ts";
import { isTargetMissing, taskAutoRetryText } from "./task-texts.ts";

export type TaskAction = "pause" | "resume" | "retry" | "cancel" | "remove";

/** Says in the user's words why something couldn't be done. The raw failure is for the log. */
export function tellTransferFailure(error: unknown): void {
  console.warn("[task-center]", error);
  const key = error instanceof NotConnectedError ? "transfer:notConnected" : taskCenterErrorToastKey(error);
  notify.error(t(key ?? "transfer:actionFailed"), { id: "task-center" });
}

async function onDevice({ id, deviceSn }: CenterTask, action: TaskAction): Promise<void> {
  const client = getCurrentLocalServerClient();
  // Each device counts its tasks from one.
  if (!client || !snMatches(client.deviceSn, deviceSn)) throw new NotConnectedError();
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

async function showFirstOf(places: readonly string[]): Promise<void> {
  const { pathExists, showItemInFolder } = desktop()?.files ?? {};
  for (const place of places) if (!pathExists || (await pathExists(place))) return showItemInFolder?.(place);
  notify.error(t("transfer:filesGone"), { id: "task-center" });
}

/** Shows one saved file in its folder. */
export const revealFile = (localPath: string): Promise<void> => showFirstOf([localPath]).catch(tellTransferFailure);

/** Shows where a download lies: the folder that it was, or the first of its files that is still there. */
export async function revealDownload({ children, childrenTotal, localPath }: CenterTask): Promise<void> {
  const [first] = children;
  const places = children.flatMap((child) => child.localPath ?? []);
  const inside = first?.path.indexOf("/") ?? -1;
  if (first?.localPath && childrenTotal > 1 && inside > 0)
    places.unshift(first.localPath.slice(0, inside - first.path.length));
  if (localPath && children.length < Math.max(childrenTotal, 1)) places.push(localPath);
  await showFirstOf(places);
}

async function act(task: CenterTask, action: TaskAction): Promise<void> {
  if (task.type === "task") return onDevice(task, action);
  const { pauseTask, cancelTask, removeTask, resumeTask, retryTask } = useTaskCenterStore.getState();
  if (action === "pause") return pauseTask(task.id);
  if (action === "cancel") return cancelTask(task.id);
  if (action === "remove") return removeTask(task.id);
  const client = getCurrentLocalServerClient();
  if (client && isTargetMissing(task) && snMatches(client.deviceSn, task.deviceSn))
    await makeFolderAgain(client, task.targetPath);
  const context = await ensureTaskRunContext(task.deviceSn);
  await (action === "resume" ? resumeTask(task.id, context) : retryTask(task.id, context));
  const now = useTaskCenterStore.getState().tasks.find(({ id }) => id === task.id);
  // The press has changed nothing that can be seen.
  const waiting = now && taskAutoRetryText(now, i18n.getFixedT(null, "transfer"));
  if (waiting && now.autoRetry?.state !== "retrying") notify.info(waiting, { id: "task-center" });
}

/** The second click of a double click meets another button: what was just cancelled would leave the list, too. */
export const pressTaskAction = (
  { detail }: { detail: number },
  task: CenterTask,
  action: TaskAction,
): Promise<void> | undefined => (detail > 1 ? undefined : runTaskAction(task, action));

const underWay = new Set<string>();

/** One press, one action, however long the way to the device is. */
export async function runTaskAction(task: CenterTask, action: TaskAction): Promise<void> {
  const press = `${task.id} ${action}`;
  if (underWay.has(press)) return;
  underWay.add(press);
  await act(task, action).catch(tellTransferFailure);
  underWay.delete(press);
}
