import { create } from "zustand";
import { BoundedMap } from "#shared/bounded-map.ts";
import { list } from "#shared/readers.ts";
import {
  delegationEntry,
  type DelegationEntry,
  delegationStatus,
  isDelegationTaskTerminal,
  MAX_DELEGATION_TASKS,
  polledTask,
} from "#src/utils/chat/converters/delegation.ts";

export type DelegationTask = {
  taskIndex: number;
  subagentId?: string;
  childSessionId?: string;
  goal?: string;
  status?: string;
  tool?: string;
  preview?: string;
  toolCount?: number;
  durationSeconds?: number;
  updatedAt?: number;
};

/** The batch of tasks that a session's agent has handed to sub-agents last. */
export type DelegationState = {
  delegationId?: string;
  sessionId: string;
  turnId?: string;
  kind?: string;
  taskCount: number;
  tasks: ReadonlyMap<number, DelegationTask>;
  /** Time of the newest frame, by the device's clock. */
  updatedAt?: number;
};

export function isDelegationBatchTerminal({ tasks, taskCount }: DelegationState): boolean {
  return (
    tasks.size > 0 &&
    tasks.size >= taskCount &&
    [...tasks.values()].every((task) => isDelegationTaskTerminal(task.status))
  );
}

// Frames come late, out of order, and after the user has put the batch away.
const clearedFenceBySession = new BoundedMap<string, number>();
/** When the last frame of each task arrived, by this page's clock, with which the device's times can't be compared. */
const arrivalsBySession = new BoundedMap<string, Map<number, number>>();

type DelegationStateStore = {
  delegationsBySession: ReadonlyMap<string, DelegationState>;
  applyStatusEvent: (data: unknown, ts?: number) => void;
  applyTaskStatusPoll: (sessionId: string, tasks: unknown) => void;
  /** The device's own list of the session's batches, asked for at `snapshotStartedAt` by this page's clock. */
  applySnapshot: (entries: unknown, snapshotStartedAt: number, sessionId: string) => void;
  clearSession: (sessionId: string) => void;
  reset: () => void;
};

const defined = <T extends object>(record: T) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as {
    [Key in keyof T]?: Exclude<T[Key], undefined>;
  };

/** An ended task stays ended, whatever is said of it later. */
const statusAfter = (known: string | undefined, said: string | undefined) =>
  isDelegationTaskTerminal(known) ? known : (said ?? known);

export const useDelegationStateStore = create<DelegationStateStore>((set, get) => {
  const store = (projection: DelegationState) =>
    set(({ delegationsBySession }) => ({
      delegationsBySession: new Map(delegationsBySession).set(projection.sessionId, projection),
    }));

  return {
    delegationsBySession: new Map(),

    applyStatusEvent(data, ts) {
      const event = delegationStatus(data);
      if (!event) return;
      const { sessionId, turnId, kind, taskCount, taskIndex, status, ...details } = event;
      const previous = get().delegationsBySession.get(sessionId);
      const fence = clearedFenceBySession.get(sessionId);
      if (fence !== undefined && ts !== undefined && ts <= fence) return;
      clearedFenceBySession.delete(sessionId);

      const isNewBatch = previous !== undefined && isAnotherBatch(previous, event);
      const batch = isNewBatch ? undefined : previous;
      const task = batch?.tasks.get(taskIndex);
      const newest = isNewBatch ? previous?.updatedAt : task?.updatedAt;
      if (ts !== undefined && newest !== undefined && ts < newest) return;

      const tasks = new Map(batch?.tasks).set(taskIndex, {
        ...task,
        taskIndex,
        ...details,
        ...defined({ status: statusAfter(task?.status, status), updatedAt: ts }),
      });
      const updatedAt = ts === undefined ? previous?.updatedAt : Math.max(ts, batch?.updatedAt ?? ts);
      store({
        ...batch,
        sessionId,
        taskCount: Math.max(taskCount, tasks.size),
        tasks,
        ...defined({ turnId: turnId ?? previous?.turnId, kind, updatedAt }),
      });
      const arrivals = isNewBatch ? undefined : arrivalsBySession.get(sessionId);
      arrivalsBySession.set(sessionId, new Map(arrivals).set(taskIndex, Date.now()));
    },

    applyTaskStatusPoll(sessionId, polled) {
      const projection = get().delegationsBySession.get(sessionId);
      if (!projection || !Array.isArray(polled)) return;
      const tasks = new Map(projection.tasks);
      let changed = false;
      for (const { index, status } of list(polledTask)(polled.slice(0, MAX_DELEGATION_TASKS)) ?? []) {
        const task = tasks.get(index);
        if (!task || isDelegationTaskTerminal(task.status) || !isDelegationTaskTerminal(status)) continue;
        tasks.set(index, { ...task, status });
        changed = true;
      }
      if (changed) store({ ...projection, tasks });
    },

    applySnapshot(entries, snapshotStartedAt, sessionId) {
      const batches = (list(delegationEntry)(entries) ?? []).filter((entry) => entry.sessionId === sessionId);
      const [latest] = batches.sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
      const fence = clearedFenceBySession.get(sessionId);
      if (!latest || (fence !== undefined && (latest.updatedAt ?? 0) <= fence)) return;

      const previous = get().delegationsBySession.get(sessionId);
      const arrivals = arrivalsBySession.get(sessionId);
      const isNewer = (taskIndex: number) => (arrivals?.get(taskIndex) ?? -Infinity) >= snapshotStartedAt;
      const isSameBatch = previous !== undefined && isOneBatch(previous, latest);
      if (previous && !isSameBatch) {
        const overtaken = [...previous.tasks.keys()].some(isNewer);
        if (overtaken || (latest.updatedAt ?? 0) < (previous.updatedAt ?? 0)) return;
      }

      const batch = isSameBatch ? previous : undefined;
      const tasks = new Map(batch?.tasks);
      for (const { taskIndex, status, ...details } of latest.tasks) {
        const task = tasks.get(taskIndex);
        if (task && isNewer(taskIndex)) continue;
        tasks.set(taskIndex, {
          ...task,
          taskIndex,
          ...details,
          ...defined({ status: statusAfter(task?.status, status) }),
        });
      }
      const turnId = latest.turnId ?? batch?.turnId;
      const times = [latest.updatedAt, batch?.updatedAt].filter((time) => time !== undefined);
      clearedFenceBySession.delete(sessionId);
      store({
        ...batch,
        delegationId: latest.delegationId,
        sessionId,
        taskCount: Math.max(latest.taskCount, tasks.size),
        tasks,
        ...defined({ turnId, kind: latest.kind }),
        ...(times.length > 0 && { updatedAt: Math.max(...times) }),
      });
    },

    clearSession(sessionId) {
      const projection = get().delegationsBySession.get(sessionId);
      if (!projection) return;
      clearedFenceBySession.set(sessionId, projection.updatedAt ?? 0);
      const remaining = new Map(get().delegationsBySession);
      remaining.delete(sessionId);
      set({ delegationsBySession: remaining });
    },

    reset() {
      for (const memory of [clearedFenceBySession, arrivalsBySession]) memory.clear();
      set({ delegationsBySession: new Map() });
    },
  };
});

type Told = Partial<Record<"turnId" | "subagentId" | "status", string>>;

/** An agent may hand tasks on several times in one turn. They are numbered anew, and others work on them. */
function isAnotherBatch(known: DelegationState, { turnId, subagentId, status }: Told): boolean {
  if (turnId && known.turnId && turnId !== known.turnId) return true;
  const begins = status !== undefined && !isDelegationTaskTerminal(status);
  const isKnown = [...known.tasks.values()].some((task) => task.subagentId === subagentId);
  return begins && subagentId !== undefined && !isKnown && isDelegationBatchTerminal(known);
}

const isOneBatch = (known: DelegationState, listed: DelegationEntry) =>
  known.delegationId && known.delegationId !== listed.delegationId
    ? false
    : !known.turnId || !listed.turnId || known.turnId === listed.turnId;
