import { create } from "zustand";
import type { DesktopDownloadRequest, RunContext, UploadRequest } from "#shared/bridge/task-calls.ts";
import { LocalTaskType } from "#shared/device-files.ts";
import { Scope } from "#shared/scope.ts";
import type { QueuedUpload, TaskCenterSnapshot } from "#shared/transfer/task-center.ts";
import { type LocalServerClient, registerDeviceSessionInvalidationHandler } from "#src/services/local-server/index.ts";
import { again } from "#src/services/page/again.ts";
import { busySources } from "#src/utils/busy-sources.ts";
import { desktop } from "#src/utils/desktop.ts";
import { subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { beginPerformanceOperation, recordPerformanceCount } from "#src/services/performance-metrics/index.ts";
import { transferAttributes } from "#src/services/performance-metrics/transfers.ts";
import { startTransferAutoRetry } from "./auto-retry.ts";
import { selectClearableTasks } from "./choices.ts";
import { keepLostUploads, lostUploads } from "./lost-uploads.ts";
import { PageUploads } from "./page-uploads.ts";
import { type CenterTab, type CenterTask, hasEnded, localTaskToCenterTask, withChange } from "./records.ts";
import { isSameSeen, isUnseen, keepSeen, loadSeenTransferStatuses, type SeenStatuses, statusesOf } from "./seen.ts";
import { TransferSpeedTracker, withSpeed } from "./speed.ts";

export { canPauseTask, type RailSelection, selectClearableTasks, selectRecentRailTasks } from "./choices.ts";
export { type CenterTab, type CenterTask, hasEnded } from "./records.ts";
export { ensureTaskRunContext, NotConnectedError, prepareFileTransferContext } from "./run-context.ts";
export { taskAverageSpeedBytesPerSec } from "./speed.ts";

type Tokenless<Request extends { accessToken: string }> = Omit<Request, "accessToken">;
type OpenOptions = { tab?: CenterTab | undefined; taskId?: string | undefined; view?: "list" | "detail" | undefined };
type OpenEvent = { tab?: CenterTab; taskId?: string; source?: string };

export type TaskCenterState = {
  initialized: boolean;
  /** Uploads and downloads, the newest first. */
  tasks: readonly CenterTask[];
  /** What the connected device does with its files by itself. */
  backgroundTasks: readonly CenterTask[];
  /** Grows whenever another device's tasks begin. */
  backgroundResetSeq: number;
  seenTransferStatuses: SeenStatuses;
  modalOpen: boolean;
  modalView: "list" | "detail";
  /** A new one lets the list begin anew. */
  modalSession: number;
  activeTab: CenterTab;
  selectedTaskId: string | null;
  lastOpenEvent: OpenEvent | null;

  /** Begins to follow the host's transfers. Called again after a failure, it tries again. */
  init: () => Promise<void>;
  openCenter: () => void;
  openTaskCenterModal: (options?: OpenOptions) => void;
  closeTaskCenterModal: () => void;
  markTransferStatusesSeen: () => void;
  /** Answers nothing where the page has no host that moves files. */
  enqueueUpload: (request: Tokenless<UploadRequest>, accessToken: string) => Promise<QueuedUpload | undefined>;
  enqueueDownload: (request: Tokenless<DesktopDownloadRequest>, accessToken: string) => Promise<CenterTask | undefined>;
  retryTask: (id: string, context: RunContext) => Promise<void>;
  resumeTask: (id: string, context: RunContext) => Promise<void>;
  pauseTask: (id: string) => Promise<void>;
  cancelTask: (id: string) => Promise<void>;
  removeTask: (id: string) => Promise<void>;
  /** Removes what went well, or was cancelled. */
  clearTasks: (type: "upload" | "download") => Promise<void>;
  /** Looks at the device's own tasks until it is called again; without a client no more. */
  syncBackgroundTasks: (client?: LocalServerClient) => void;
};

const POLL_MS = 2500;
const REST_MS = 20_000;
const AGAIN_MS = 5000;
const STILL_MS = 5000;
const FILE_OPERATIONS: ReadonlySet<number> = new Set(Object.values(LocalTaskType));

/** The first screen does without the words for it. */
const tellEnds = async (over: readonly CenterTask[]) => {
  const { tellEnd } = await import("./tell-ends.ts");
  await Promise.all(over.map(tellEnd));
};

const transferSpeed = new TransferSpeedTracker();
const backgroundSpeed = new TransferSpeedTracker();
let following: Scope | undefined;
let polling = new Scope();
let polledDevice: string | undefined;
let revision = 0;

export const useTaskCenterStore = create<TaskCenterState>((set, get) => {
  const show = (tasks: readonly CenterTask[], moved?: ReadonlySet<string>) => {
    const now = Date.now();
    const next = tasks.map((task) => (moved && !moved.has(task.id) ? task : withSpeed(task, transferSpeed, now)));
    transferSpeed.retain(new Set(next.map(({ id }) => id)));
    set({ tasks: next });
  };
  const applySnapshot = (snapshot: TaskCenterSnapshot | undefined) => {
    if (!snapshot || snapshot.revision < revision) return;
    revision = snapshot.revision;
    show(snapshot.tasks);
  };
  const host = () => desktop()?.tasks;
  const forget = (removed: readonly string[]) => {
    const gone = new Set(removed);
    if (gone.size > 0) set(({ tasks }) => ({ tasks: tasks.filter(({ id }) => !gone.has(id)) }));
  };
  const reload = async () => applySnapshot(await host()?.list?.());

  return {
    initialized: false,
    tasks: [],
    backgroundTasks: [],
    backgroundResetSeq: 0,
    seenTransferStatuses: loadSeenTransferStatuses(),
    modalOpen: false,
    modalView: "list",
    modalSession: 0,
    activeTab: "upload",
    selectedTaskId: null,
    lastOpenEvent: null,

    init: async () => {
      const { list, onChanged, onOpen } = host() ?? {};
      if (get().initialized || !list) return;
      set({ initialized: true });
      following?.end();
      const scope = (following = new Scope());
      // First, so that nothing is missed between the list and the changes to it.
      const off = onChanged?.((change) => {
        if (change.revision <= revision) return;
        if (change.revision > revision + 1) return void reload().catch(() => {});
        revision = change.revision;
        // The list begins where something has just begun.
        const begun = change.changed.find(
          ({ id, status }) => status !== "completed" && !get().tasks.some((one) => one.id === id),
        );
        if (begun && !get().modalOpen) set({ activeTab: begun.type });
        show(withChange(get().tasks, change), new Set(change.changed.map(({ id }) => id)));
      });
      if (off) scope.add(off);
      const offOpen = onOpen?.((event) => {
        set({ lastOpenEvent: event });
        get().openTaskCenterModal(event);
      });
      if (offOpen) scope.add(offOpen);
      const isRunning = () => get().tasks.some(({ status }) => status === "running");
      scope.add(busySources.set("transfers", isRunning));
      // What stands still tells nothing by itself, and would keep the speed of its last byte.
      scope.add(again(STILL_MS, () => isRunning() && show(get().tasks)));
      const retries = startTransferAutoRetry((id) => get().tasks.find((task) => task.id === id)?.deviceSn);
      scope.add(() => retries.end());
      try {
        await reload();
      } catch (error) {
        scope.end();
        set({ initialized: false });
        throw error;
      }
    },

    openCenter: () => {
      if (get().modalOpen) return;
      set(({ modalSession }) => ({ modalOpen: true, modalView: "list", modalSession: modalSession + 1 }));
    },
    openTaskCenterModal: ({ tab, taskId, view } = {}) =>
      set(({ modalSession, activeTab, selectedTaskId }) => ({
        modalOpen: true,
        modalView: view ?? (taskId ? "detail" : "list"),
        modalSession: modalSession + 1,
        activeTab: tab ?? activeTab,
        selectedTaskId: taskId ?? selectedTaskId,
      })),
    closeTaskCenterModal: () => set({ modalOpen: false }),
    markTransferStatusesSeen: () => {
      const seen = statusesOf(get().tasks);
      if (isSameSeen(seen, get().seenTransferStatuses)) return;
      set({ seenTransferStatuses: seen });
      keepSeen(seen);
    },

    enqueueUpload: async (request, accessToken) => host()?.enqueueUpload?.({ ...request, accessToken }),
    enqueueDownload: async (request, accessToken) => host()?.enqueueDownload?.({ ...request, accessToken }),
    retryTask: async (id, context) => {
      if (pageUploads.has(id)) {
        const failed = get().tasks.find((one) => one.id === id);
        forget([id]);
        if (failed) pageUploads.again(failed);
        return;
      }
      const operation = beginPerformanceOperation();
      applySnapshot(await host()?.retry?.(id, context));
      const task = get().tasks.find((one) => one.id === id);
      if (task) recordPerformanceCount("transfer_retries", operation, transferAttributes(task));
    },
    resumeTask: async (id, context) => applySnapshot(await host()?.resume?.(id, context)),
    pauseTask: async (id) => applySnapshot(await host()?.pause?.(id)),
    cancelTask: async (id) =>
      pageUploads.has(id) ? pageUploads.cancel(id) : applySnapshot(await host()?.cancel?.(id)),
    removeTask: async (id) => {
      if (!pageUploads.has(id)) return applySnapshot(await host()?.remove?.(id));
      forget([id]);
      pageUploads.forget(id);
    },
    clearTasks: async (type) => {
      const carried = get().tasks.filter((task) => task.ofPage && task.type === type);
      const over = selectClearableTasks(carried, "completed").map(({ id }) => id);
      forget(over);
      for (const id of over) pageUploads.forget(id);
      applySnapshot(await host()?.clear?.(type, "completed"));
    },

    syncBackgroundTasks: (client) => {
      polling.end();
      const scope = (polling = new Scope());
      if (client?.deviceSn !== polledDevice) {
        polledDevice = client?.deviceSn;
        backgroundSpeed.clear();
        set(({ backgroundResetSeq }) => ({ backgroundTasks: [], backgroundResetSeq: backgroundResetSeq + 1 }));
      }
      if (!client) return;
      const look = async () => {
        const { list } = await client.listTasks(1, 100);
        if (scope.ended) return;
        const now = Date.now();
        const tasks = list
          .filter(({ type }) => FILE_OPERATIONS.has(type))
          .map((task) => withSpeed(localTaskToCenterTask(task, client.deviceSn), backgroundSpeed, now));
        backgroundSpeed.retain(new Set(tasks.map(({ id }) => id)));
        const running = new Set(get().backgroundTasks.flatMap((task) => (hasEnded(task) ? [] : [task.id])));
        set({ backgroundTasks: tasks });
        const over = tasks.filter((task) => running.has(task.id) && hasEnded(task) && task.status !== "cancelled");
        if (over.length) void tellEnds(over);
      };
      // What was known stays until the device answers again.
      const isWatched = () => get().modalOpen || get().backgroundTasks.some((task) => !hasEnded(task));
      let timer: ReturnType<typeof setTimeout> | undefined;
      const tick = () => {
        clearTimeout(timer);
        const goOn = () => {
          if (!scope.ended && isWatched()) timer = setTimeout(tick, POLL_MS);
        };
        look().then(goOn, goOn);
      };
      tick();
      scope.add(() => clearTimeout(timer));
      // Another page or an agent may begin something, too.
      scope.add(again(REST_MS, () => isWatched() || tick()));
    },
  };
});

/** For windows without a host that moves files; elsewhere its list is the only one. */
export const pageUploads = new PageUploads((task) => {
  if (desktop()?.tasks?.list) return;
  const { tasks, modalOpen } = useTaskCenterStore.getState();
  const isNew = !tasks.some(({ id }) => id === task.id);
  if (isNew) busySources.set("transfers", () => useTaskCenterStore.getState().tasks.some((one) => !hasEnded(one)));
  const next = withChange(tasks, { changed: [withSpeed(task, transferSpeed, task.updatedAt)], removed: [] });
  useTaskCenterStore.setState({ tasks: next, ...(isNew && !modalOpen && { activeTab: task.type }) });
}, keepLostUploads);

/** Whose list it is. */
let owner = tokenStorage.getUserSub();
const becomesNobodys = () => {
  owner = undefined;
  const { closeTaskCenterModal, tasks } = useTaskCenterStore.getState();
  closeTaskCenterModal();
  pageUploads.end();
  if (tasks.some(({ ofPage }) => ofPage)) useTaskCenterStore.setState({ tasks: tasks.filter(({ ofPage }) => !ofPage) });
};
registerDeviceSessionInvalidationHandler("transfers", ({ reason }) => reason === "account-reset" && becomesNobodys());
subscribeSessionEpochBoundary(() => {
  const account = tokenStorage.getUserSub();
  // A session can also end by itself. Most of the time the same user goes on in the next one, and so do their uploads.
  if (account === undefined || account === owner) return;
  becomesNobodys();
  owner = account;
});

/** Whether this window can hand files to the task center. */
export const desktopTasksAvailable = (): boolean => desktop()?.tasks?.enqueueUpload !== undefined;

/** Calls once all of these uploads have ended with something new on the device. */
export function trackDesktopUploadTasks(uploads: readonly { id: string }[], onUploaded: () => void): () => void {
  const ids = new Set(uploads.map(({ id }) => id));
  const scope = new Scope();
  const last = new Map<string, CenterTask>();
  const look = ({ tasks }: Pick<TaskCenterState, "tasks">) => {
    const listed = tasks.filter(({ id }) => ids.has(id));
    for (const task of listed) last.set(task.id, task);
    // Only what has ended leaves the list, as when the user clears it.
    if (last.size < ids.size || !listed.every(hasEnded)) return;
    scope.end();
    if ([...last.values()].some(({ transferredBytes, status }) => status === "completed" || transferredBytes > 0))
      onUploaded();
  };
  scope.add(useTaskCenterStore.subscribe(look));
  look(useTaskCenterStore.getState());
  return () => scope.end();
}

export const hasUnseenTransferStatusChange = ({
  tasks,
  seenTransferStatuses,
}: Pick<TaskCenterState, "tasks" | "seenTransferStatuses">): boolean =>
  tasks.some((task) => isUnseen(task, seenTransferStatuses));

/** For as long as the page lives. A host that can't answer yet is asked again. */
export function followTransfers(): void {
  pageUploads.showLost(lostUploads());
  addEventListener("pagehide", () => pageUploads.remember());
  const begin = () => {
    const { initialized, init } = useTaskCenterStore.getState();
    if (initialized || !desktop()?.tasks?.list) return;
    init().catch((error: unknown) => {
      console.warn("[task-center] the transfers can't be listed yet:", error);
      setTimeout(begin, AGAIN_MS);
    });
  };
  begin();
}
