import { CLIENT_REFS } from "#shared/transfer/sidecar-protocol.ts";
import type { TaskCenterChange, TaskCenterSnapshot, TaskCenterTask } from "#shared/transfer/task-center.ts";

type Around = {
  /** The task as it is shown now; undefined when it is gone. */
  look: (taskId: string) => { task: TaskCenterTask; clientRef: string } | undefined;
  all: () => Iterable<string>;
  tell: (change: TaskCenterChange) => void;
};

type Counts = { runningCount: number; failedCount: number; unlistedRunningCount?: number };

/** A burst of changes is told at once. */
const TOGETHER_MS = 100;
/** Ended tasks are listed with a few of their files; the others are asked for. */
const ENDED_CHILDREN = 3;
const ENDED = new Set(["completed", "cancelled", "failed", "partial_failed"]);

function brief(task: TaskCenterTask): TaskCenterTask {
  if (!ENDED.has(task.status) || task.children.length <= ENDED_CHILDREN) return task;
  return { ...task, children: task.children.slice(0, ENDED_CHILDREN), childrenTruncated: true };
}

const busyAmong = (tasks: ReadonlyMap<string, TaskCenterTask>) =>
  [...tasks.values()].filter(({ status, autoRetry }) => status === "running" || (status === "queued" && !autoRetry))
    .length;

/** The list that every window shows. What has changed is worked out and told alone, however long the list is. */
export class TaskBoard {
  readonly #around: Around;
  readonly #listed = new Map<string, TaskCenterTask>();
  /** Recordings on their way: another screen shows them, but nobody should quit unasked meanwhile. */
  readonly #unlisted = new Map<string, TaskCenterTask>();
  readonly #changed = new Set<string>();
  #revision = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(around: Around) {
    this.#around = around;
  }

  changed(taskIds: readonly string[]): void {
    for (const id of taskIds) this.#changed.add(id);
    this.#timer ??= setTimeout(() => this.sendNow(), TOGETHER_MS);
  }

  sendNow(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#changed.size) return;
    const changed: TaskCenterTask[] = [];
    const removed: string[] = [];
    for (const id of this.#changed) {
      const task = this.#look(id);
      if (task) changed.push(task);
      else removed.push(id);
    }
    this.#changed.clear();
    this.#around.tell({ revision: ++this.#revision, changed, removed, ...this.counts(), updatedAt: Date.now() });
  }

  /** The whole list, the newest first. */
  snapshot(): TaskCenterSnapshot {
    for (const id of new Set([...this.#around.all(), ...this.#listed.keys()]))
      if (!this.#listed.has(id)) this.#look(id);
    this.sendNow();
    const tasks = [...this.#listed.values()].toSorted((a, b) => b.createdAt - a.createdAt);
    return { revision: this.#revision, tasks, ...this.counts(), updatedAt: Date.now() };
  }

  counts(): Counts {
    const counts: Counts = { runningCount: 0, failedCount: 0 };
    for (const { status } of this.#listed.values()) {
      if (status === "running") counts.runningCount++;
      else if (status === "failed" || status === "partial_failed") counts.failedCount++;
    }
    const unlisted = [...this.#unlisted.values()].filter(({ status }) => status === "running").length;
    return unlisted ? { ...counts, unlistedRunningCount: unlisted } : counts;
  }

  /** What a restart would interrupt: it moves, or waits for its turn. What waits for a device could do so for days. */
  busyCount(): number {
    return busyAmong(this.#listed) + this.busyRecordings();
  }

  busyRecordings(): number {
    return busyAmong(this.#unlisted);
  }

  /** Whether any of them still moves or will go on by itself, also one that waits for its next try. */
  get isUnderWay(): boolean {
    const all = [...this.#listed.values(), ...this.#unlisted.values()];
    return all.some(({ status }) => status === "running" || status === "queued");
  }

  #look(id: string): TaskCenterTask | undefined {
    const found = this.#around.look(id);
    this.#listed.delete(id);
    this.#unlisted.delete(id);
    if (!found) return undefined;
    if (found.clientRef.startsWith(CLIENT_REFS.meeting)) {
      this.#unlisted.set(id, found.task);
      return undefined;
    }
    const task = brief(found.task);
    this.#listed.set(id, task);
    return task;
  }
}
