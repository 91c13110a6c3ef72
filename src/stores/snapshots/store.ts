import { create } from "zustand";
import { isMissingListError, LocalHttpError, LocalServerError } from "#src/services/local-server/index.ts";
import type {
  RestoreRequest,
  Snapshot,
  SnapshotApi,
  SnapshotConfig,
  SnapshotTarget,
  SnapshotTask,
  SnapshotUsage,
} from "#src/services/local-server/domains/snapshots.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { pause } from "#src/utils/pause.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import {
  neverReachedDevice,
  SnapshotRestoreNotStartedError,
  SnapshotRestoreResultUnconfirmedError,
  SnapshotRestoreTaskFailedError,
  snapshotRestoreUnconfirmedReason,
  SnapshotTaskWaitTimeoutError,
  waitForSnapshotResponse,
} from "./outcome.ts";

/** "unsupported" by a device that has never heard of them. */
type Status = "idle" | "loading" | "success" | "error" | "unsupported";

type SnapshotState = {
  /** Whose they are. */
  deviceSn: string | null;
  config: SnapshotConfig | null;
  configStatus: Status;
  configError: string | null;
  targets: readonly SnapshotTarget[];
  targetsStatus: Status;
  targetsError: string | null;
  snapshots: readonly Snapshot[];
  snapshotsStatus: Status;
  snapshotsError: string | null;
  snapshotsTargetId: string | null;
  snapshotsCursor: string | null;
  snapshotsTotal: number;
  snapshotsLoadMoreStatus: "idle" | "loading" | "error";
  usage: SnapshotUsage | null;
  usageFetchedAt: number | null;
  ongoingTasks: Readonly<Record<string, SnapshotTask>>;
};

const EMPTY: SnapshotState = {
  deviceSn: null,
  config: null,
  configStatus: "idle",
  configError: null,
  targets: [],
  targetsStatus: "idle",
  targetsError: null,
  snapshots: [],
  snapshotsStatus: "idle",
  snapshotsError: null,
  snapshotsTargetId: null,
  snapshotsCursor: null,
  snapshotsTotal: 0,
  snapshotsLoadMoreStatus: "idle",
  usage: null,
  usageFetchedAt: null,
  ongoingTasks: {},
};

const PAGE = 50;
const USAGE_HOLDS_MS = 60_000;
const POLL_MS = 1000;
const WAIT_MS = 60_000;
const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const failureOf = (task: SnapshotTask, fallback: string) => task.errorMessage || String(task.errorCode ?? fallback);

type Actions = {
  /** Nothing that was asked of another device counts any more. */
  reset: (deviceSn: string | null) => void;
  ensureOverview: (api: SnapshotApi) => Promise<void>;
  loadConfig: (api: SnapshotApi) => Promise<void>;
  loadTargets: (api: SnapshotApi) => Promise<void>;
  loadInitialSnapshots: (api: SnapshotApi, targetId?: string, limit?: number) => Promise<void>;
  loadMoreSnapshots: (api: SnapshotApi, targetId?: string, limit?: number) => Promise<void>;
  loadUsage: (api: SnapshotApi) => Promise<void>;
  pollTaskUntilDone: (api: SnapshotApi, taskId: string, intervalMs?: number, limitMs?: number) => Promise<SnapshotTask>;
  setTargetEnabled: (api: SnapshotApi, targetId: string, enabled: boolean) => Promise<void>;
  setProtection: (api: SnapshotApi, enabled: boolean, options?: { cascadeTargets?: boolean }) => Promise<void>;
  updateSnapshot: (
    api: SnapshotApi,
    snapshotId: string,
    change: Partial<Pick<Snapshot, "description" | "keepForever">>,
  ) => Promise<void>;
  deleteSnapshotLocal: (api: SnapshotApi, snapshotId: string) => Promise<void>;
  bulkDeleteSnapshotsLocal: (api: SnapshotApi, ids: readonly string[]) => Promise<void>;
  restoreSnapshot: (
    api: SnapshotApi,
    snapshotId: string,
    request: RestoreRequest,
  ) => Promise<{ preRestoreSnapshotId: string }>;
};

/** The snapshots of the device that is looked at. */
export const useSnapshotStore = create<SnapshotState & Actions>((set, get) => {
  let generation = 0;
  const latest = { config: 0, targets: 0, list: 0 };
  let loadingMore: { key: string; promise: Promise<void> } | null = null;
  let loadingUsage: Promise<void> | null = null;

  /** The newest question of its kind, under the same device. */
  const newest = (kind: keyof typeof latest) => {
    const [begun, own] = [generation, ++latest[kind]];
    return () => begun === generation && own === latest[kind];
  };
  const whileSame = () => {
    const begun = generation;
    return () => begun === generation;
  };

  const remove = async (
    api: SnapshotApi,
    ids: readonly string[],
    begin: () => Promise<{ taskId: string }>,
    fallback: string,
  ) => {
    const isSame = whileSame();
    const { taskId } = await begin();
    const task = await get().pollTaskUntilDone(api, taskId);
    if (task.status === "failed") throw new Error(failureOf(task, fallback));
    if (!isSame()) return;
    set(({ snapshots, snapshotsTotal }) => ({
      snapshots: snapshots.filter(({ id }) => !ids.includes(id)),
      snapshotsTotal: Math.max(0, snapshotsTotal - ids.length),
    }));
  };

  return {
    ...EMPTY,

    reset: (deviceSn) => {
      generation++;
      loadingMore = null;
      loadingUsage = null;
      set({ ...EMPTY, deviceSn });
    },

    ensureOverview: async (api) => {
      const { configStatus, targetsStatus, loadConfig, loadTargets, loadUsage } = get();
      const isOpen = (status: Status) => status === "idle" || status === "error";
      await Promise.all([
        isOpen(configStatus) && loadConfig(api),
        isOpen(targetsStatus) && loadTargets(api),
        loadUsage(api).catch(() => {}),
      ]);
    },

    loadConfig: async (api) => {
      const isNewest = newest("config");
      set({ configStatus: "loading", configError: null });
      try {
        const config = await api.getConfig();
        if (isNewest()) set({ config, configStatus: "success" });
      } catch (error) {
        if (isNewest()) set({ configStatus: "error", configError: messageOf(error) });
      }
    },

    loadTargets: async (api) => {
      const isNewest = newest("targets");
      set({ targetsStatus: "loading", targetsError: null });
      try {
        const targets = await api.listTargets();
        if (isNewest()) set({ targets, targetsStatus: "success", targetsError: null });
      } catch (error) {
        const targetsStatus = isMissingListError(error) ? "unsupported" : "error";
        if (isNewest()) set({ targetsStatus, targetsError: messageOf(error) });
      }
    },

    loadInitialSnapshots: async (api, targetId, limit = PAGE) => {
      const isNewest = newest("list");
      const scope = targetId ?? null;
      set(({ snapshotsTargetId }) => ({
        snapshotsStatus: "loading",
        snapshotsError: null,
        snapshotsTargetId: scope,
        snapshotsLoadMoreStatus: "idle",
        ...(snapshotsTargetId !== scope && { snapshots: [], snapshotsCursor: null, snapshotsTotal: 0 }),
      }));
      try {
        const { items, nextCursor, total } = await api.listSnapshots(targetId, undefined, limit);
        if (isNewest())
          set({ snapshots: items, snapshotsCursor: nextCursor, snapshotsTotal: total, snapshotsStatus: "success" });
      } catch (error) {
        if (isNewest()) set({ snapshotsStatus: "error", snapshotsError: messageOf(error) });
      }
    },

    loadMoreSnapshots: (api, targetId, limit = PAGE) => {
      const { snapshotsCursor: cursor, snapshotsTargetId } = get();
      const scope = targetId ?? null;
      if (!cursor || scope !== snapshotsTargetId) return Promise.resolve();
      const key = JSON.stringify([scope, cursor]);
      if (loadingMore?.key === key) return loadingMore.promise;
      const [begun, list] = [generation, latest.list];
      const counts = () => begun === generation && list === latest.list && get().snapshotsTargetId === scope;
      set({ snapshotsLoadMoreStatus: "loading" });
      const own = { key, promise: Promise.resolve() };
      loadingMore = own;
      own.promise = (async () => {
        try {
          const { items, nextCursor } = await api.listSnapshots(targetId, cursor, limit);
          if (!counts()) return;
          set(({ snapshots }) => {
            // One that was taken meanwhile has moved all others on.
            const known = new Set(snapshots.map(({ id }) => id));
            const more = items.filter(({ id }) => !known.has(id));
            return { snapshots: [...snapshots, ...more], snapshotsCursor: nextCursor, snapshotsLoadMoreStatus: "idle" };
          });
        } catch (error) {
          if (counts()) set({ snapshotsLoadMoreStatus: "error" });
          throw error;
        } finally {
          if (loadingMore === own) loadingMore = null;
        }
      })();
      return own.promise;
    },

    loadUsage: (api) => {
      const { usageFetchedAt } = get();
      if (usageFetchedAt !== null && isRecent(usageFetchedAt, USAGE_HOLDS_MS)) return Promise.resolve();
      if (loadingUsage) return loadingUsage;
      const isSame = whileSame();
      loadingUsage = (async () => {
        try {
          const usage = await api.getUsage();
          if (isSame()) set({ usage, usageFetchedAt: Date.now() });
        } finally {
          if (isSame()) loadingUsage = null;
        }
      })();
      return loadingUsage;
    },

    pollTaskUntilDone: async (api, taskId, intervalMs = POLL_MS, limitMs = WAIT_MS) => {
      const end = Date.now() + limitMs;
      const left = () => end - Date.now();
      const tooLong = new SnapshotTaskWaitTimeoutError(taskId, limitMs);
      while (left() > 0) {
        const task = await waitForSnapshotResponse(api.getTask(taskId), left(), tooLong);
        set(({ ongoingTasks }) => ({ ongoingTasks: { ...ongoingTasks, [taskId]: task } }));
        if (task.status === "done" || task.status === "failed") return task;
        await pause(Math.max(0, Math.min(intervalMs, left())));
      }
      throw tooLong;
    },

    setTargetEnabled: async (api, targetId, enabled) => {
      const isSame = whileSame();
      const changed = await api.setTargetEnabled(targetId, enabled);
      if (!isSame()) return;
      set(({ targets }) => ({
        targets: targets.map((target) => (target.id === targetId ? { ...target, ...changed } : target)),
      }));
      await get().loadConfig(api);
    },

    setProtection: async (api, enabled, options) => {
      const isSame = whileSame();
      await api.setProtection(enabled, options);
      if (isSame()) await get().loadConfig(api);
    },

    updateSnapshot: async (api, snapshotId, change) => {
      const isSame = whileSame();
      await api.updateSnapshot(snapshotId, change);
      if (!isSame()) return;
      set(({ snapshots }) => ({
        snapshots: snapshots.map((one) => (one.id === snapshotId ? { ...one, ...change } : one)),
      }));
    },

    deleteSnapshotLocal: (api, snapshotId) =>
      remove(api, [snapshotId], () => api.deleteSnapshot(snapshotId), "snapshot delete failed"),

    bulkDeleteSnapshotsLocal: (api, ids) =>
      remove(api, ids, () => api.bulkDeleteSnapshots(ids), "snapshot bulk delete failed"),

    restoreSnapshot: async (api, snapshotId, request) => {
      const end = Date.now() + WAIT_MS;
      const tooLong = new SnapshotRestoreResultUnconfirmedError("timeout");
      const unclear = (error: unknown, taskId?: string) =>
        new SnapshotRestoreResultUnconfirmedError(snapshotRestoreUnconfirmedReason(error) ?? "unknown", taskId, error);
      const begun = await waitForSnapshotResponse(api.restore(snapshotId, request), end - Date.now(), tooLong).catch(
        (error: unknown) => {
          if (neverReachedDevice(error)) throw new SnapshotRestoreNotStartedError("not sent", { cause: error });
          const isRefusal = error instanceof LocalServerError || error instanceof LocalHttpError;
          throw isRefusal && snapshotRestoreUnconfirmedReason(error) === null ? error : unclear(error);
        },
      );
      const { taskId, preRestoreId } = begun;
      const task = await get()
        .pollTaskUntilDone(api, taskId, POLL_MS, Math.max(0, end - Date.now()))
        .catch((error: unknown) => {
          throw unclear(error, taskId);
        });
      if (task.status === "failed")
        throw new SnapshotRestoreTaskFailedError(failureOf(task, "snapshot restore failed"), task.errorCode);
      return { preRestoreSnapshotId: preRestoreId };
    },
  };
});
subscribeSessionEpochBoundary(() => useSnapshotStore.getState().reset(null));
