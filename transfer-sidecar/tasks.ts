import { randomUUID } from "node:crypto";
import { isAbsolute, resolve } from "node:path";
import { snKey } from "#shared/device-serial.ts";
import { count, filledText, flag, matching, optional, record, text } from "#shared/readers.ts";
import {
  CLIENT_REFS,
  isAtRest,
  isTerminal,
  NAMES_IN_VIEW,
  SIDECAR_STATUS,
  type SidecarFileRow,
  type SidecarStatus,
  type SidecarTaskView,
  type TaskRoute,
} from "#shared/transfer/sidecar-protocol.ts";
import type { Session } from "./device-line.ts";
import { removeParts } from "./download-file.ts";
import type { Fault } from "./faults.ts";
import { Run } from "./run.ts";
import { Slots } from "./slots.ts";
import { FILE_STATE, isClosedFolder, type NewFile, pathOf, type Store, type Task, type TaskFile } from "./store.ts";

const { Init, Doing, Finish, Fail, Cancel, Pause } = SIDECAR_STATUS;
/** Of each device: one that is silent holds up no other. */
const MOST_TASKS = 4;
const MOST_REQUESTS = 8;
const REPORT_MS = 250;
/** A drive that was taken out keeps what a download has begun there. It is looked for as often, and not for ever. */
const LEFTOVERS_MS = 60_000;
const LONGEST_LEFTOVER_MS = 30 * 24 * 3_600_000;
/** Names of files can be very long, and a report must stay short. */
const NAMES_LENGTH = 6000;
const KEPT = 1000;
/** Each has a row on the disk, and some tasks have hundreds of thousands. */
const KEPT_FILES = 500_000;

type Events = { onUpdated: (view: SidecarTaskView) => void; onRemoved: (id: string) => void };
type NewTask = Pick<
  Task,
  | "kind"
  | "name"
  | "chosen"
  | "mode"
  | "targetPath"
  | "localDir"
  | "clientRef"
  | "sources"
  | "growing"
  | "owner"
  | "sourcePaths"
> & {
  route: TaskRoute | undefined;
};

const nothingYet = {
  fileCount: 0,
  completeFileCount: 0,
  totalSize: 0,
  doneSize: 0,
  skipCount: 0,
  retryCount: 0,
  finishedAt: 0,
  errorCode: "",
  errorPath: "",
  pausedByUser: false,
};

export class WrongState extends Error {}

/** All tasks, and which of them move now. */
export class Tasks {
  readonly #store: Store;
  readonly #events: Events;
  readonly #tasks = new Map<string, Task>();
  readonly #runs = new Map<string, Run>();
  readonly #sessions = new Map<string, Session>();
  readonly #requests = new Map<string, Slots>();
  readonly #reports = new Map<string, NodeJS.Timeout>();
  /** What is being removed of tasks that nobody wants to go on. */
  readonly #tidying = new Map<string, Promise<void>>();
  /** What couldn't be removed yet. */
  readonly #leftovers = new Set<Task>();
  #later: NodeJS.Timeout | undefined;

  constructor(store: Store, events: Events) {
    this.#store = store;
    this.#events = events;
    for (const task of store.tasks()) {
      this.#tidy(task);
      if (task.isRemoved) continue;
      this.#tasks.set(task.id, task);
      // Their tokens have gone with the process that knew them.
      if (!isAtRest(task.status)) this.#become(task, Pause);
    }
    store.commitIfPossible();
  }

  list(): SidecarTaskView[] {
    return [...this.#tasks.values()].map((task) => this.#view(task));
  }

  get(id: unknown): Task | undefined {
    return this.#tasks.get(String(id));
  }

  /** A reference that still runs names its task, so that a repeated call makes no second one. */
  add(task: NewTask, files: readonly NewFile[], session: Session): Task {
    const isSame = (one: Task) => one.clientRef === task.clientRef && !isTerminal(one.status);
    const known = task.clientRef && [...this.#tasks.values()].find(isSame);
    if (known) return known;
    const now = Date.now();
    const added = this.#store.add(
      {
        ...task,
        id: randomUUID(),
        status: Init,
        expanding: task.sources.length > 0,
        ...nothingYet,
        createdAt: now,
        updatedAt: now,
      },
      files,
    );
    this.#tasks.set(added.id, added);
    this.#begin(added, session);
    return added;
  }

  /** Continues a paused task, or tries a failed or cancelled one again. */
  start(task: Task, session: Session, route: TaskRoute | undefined): void {
    if (!isAtRest(task.status)) return;
    if (task.status === Finish) throw new WrongState("the task has ended");
    if (route) task.route = route;
    if (isTerminal(task.status)) {
      task.retryCount++;
      this.#store.reviveFailed(task);
    }
    Object.assign(task, { errorCode: "", errorPath: "", finishedAt: 0, pausedByUser: false, leavesParts: false });
    this.#leftovers.delete(task);
    this.#begin(task, session);
  }

  /** Also a task that rests already can come to rest by the user's will. */
  pause(task: Task, byUser: boolean): void {
    if (isTerminal(task.status)) return;
    const isNews = byUser && !task.pausedByUser;
    task.pausedByUser ||= byUser;
    if (task.status !== Pause) this.#halt(task, Pause, byUser);
    else if (isNews) this.#become(task, Pause);
  }

  cancel(task: Task): void {
    if (isTerminal(task.status)) return;
    task.leavesParts = task.kind === "download";
    this.#halt(task, Cancel, true);
    this.#tidy(task);
  }

  /** The recording has ended: what is there now is all of it. */
  seal(task: Task): void {
    if (!task.growing) throw new WrongState("the task doesn't grow");
    task.growing.sealed = true;
    this.#store.save(task);
    this.#store.commit();
  }

  remove(task: Task): void {
    if (!isTerminal(task.status)) throw new WrongState("the task hasn't ended");
    this.#forget(task);
    this.#store.commitIfPossible();
  }

  /** Another account uses this computer: of the others nothing is kept only to clear up behind it. */
  async forgetOthers(owner: string): Promise<void> {
    await Promise.all(this.#tidying.values());
    for (const task of this.#leftovers) {
      if (!task.isRemoved || task.owner === owner) continue;
      this.#leftovers.delete(task);
      this.#store.remove(task);
    }
    this.#store.commitIfPossible();
  }

  files(task: Task, offset: number, limit: number, byNeed: boolean): { items: SidecarFileRow[]; total: number } {
    const run = this.#runs.get(task.id);
    const files = byNeed ? this.#store.filesByNeed(task, offset, limit) : this.#store.files(task, offset, limit);
    return { items: files.map((file) => rowOf(task, file, run?.moving.get(file.at))), total: task.fileCount };
  }

  /** Nothing moves any more, and everything is kept. */
  async end(): Promise<void> {
    const runs = [...this.#runs.values()];
    for (const task of this.#tasks.values()) if (!isAtRest(task.status)) this.#halt(task, Pause);
    await Promise.all(runs.map(({ over }) => over));
    await Promise.all(this.#tidying.values());
    for (const timer of this.#reports.values()) clearTimeout(timer);
    clearTimeout(this.#later);
    this.#store.close();
  }

  #begin(task: Task, session: Session): void {
    this.#sessions.set(task.id, session);
    this.#become(task, Init);
    this.#goOn();
  }

  #halt(task: Task, status: SidecarStatus, byUser = false): void {
    this.#runs.get(task.id)?.stop(status === Pause, byUser);
    this.#become(task, status);
    this.#goOn();
  }

  /** Starts what waits, the oldest first. A task whose last go hasn't quite ended waits for that. */
  #goOn(): void {
    for (const task of this.#tasks.values()) {
      if (task.status !== Init || this.#runs.has(task.id) || this.#tidying.has(task.id)) continue;
      if (this.#movingWith(deviceOf(task)) >= MOST_TASKS) continue;
      const session = this.#sessions.get(task.id);
      if (!session) {
        task.errorCode = "NO_SESSION";
        this.#become(task, Fail);
        continue;
      }
      const run = new Run(task, session, {
        store: this.#store,
        requests: this.#requestsTo(deviceOf(task)),
        onMoved: () => this.#reportSoon(task),
      });
      this.#runs.set(task.id, run);
      this.#become(task, Doing);
      void run.over.then((fault) => this.#ended(task, fault));
    }
  }

  /** One that was paused counts no more, even if a silent disk still keeps it from its end. */
  #movingWith(device: string): number {
    const moving = [...this.#runs.keys()].map((id) => this.#tasks.get(id));
    return moving.filter((task) => task?.status === Doing && deviceOf(task) === device).length;
  }

  #requestsTo(device: string): Slots {
    const slots = this.#requests.get(device) ?? new Slots(MOST_REQUESTS);
    this.#requests.set(device, slots);
    return slots;
  }

  #ended(task: Task, fault: Fault | undefined): void {
    this.#runs.delete(task.id);
    // Otherwise somebody has paused or cancelled it, or wants it to go on already.
    if (task.status === Doing) {
      const [failed] = fault ? [] : this.#store.failures(task, 1);
      if (fault) task.errorCode = fault.code;
      else if (failed) Object.assign(task, { errorCode: failed.error, errorPath: pathOf(task, failed) });
      const status = task.errorCode ? Fail : Finish;
      this.#become(task, status);
      if (status === Finish) {
        this.#store.forgetFolders(task);
        this.#sweep(task);
      }
    } else if (isAtRest(task.status) && this.#tasks.has(task.id)) this.#report(task);
    this.#tidy(task);
    this.#goOn();
  }

  /** Once nothing of it moves any more. A process that ends meanwhile leaves it to the next one. */
  #tidy(task: Task): void {
    if (this.#runs.has(task.id) || this.#tidying.has(task.id)) return;
    if (task.leavesParts) this.#tidying.set(task.id, this.#removeParts(task));
    else if (task.isRemoved) this.#store.remove(task);
  }

  async #removeParts(task: Task): Promise<void> {
    const isClean = await removeParts(task, this.#store.unfinished(task), this.#store.madeFolders(task)).then(
      () => true,
      () => Date.now() - task.finishedAt > LONGEST_LEFTOVER_MS,
    );
    this.#tidying.delete(task.id);
    // Whoever has tried it again meanwhile goes on with what is left.
    task.leavesParts = !isClean && isTerminal(task.status);
    if (task.leavesParts) this.#leftovers.add(task);
    else this.#leftovers.delete(task);
    if (task.isRemoved && isClean) this.#store.remove(task);
    else this.#store.save(task);
    this.#tidyLater();
    this.#goOn();
  }

  #tidyLater(): void {
    if (!this.#leftovers.size) return;
    this.#later ??= setTimeout(() => {
      this.#later = undefined;
      for (const task of this.#leftovers) this.#tidy(task);
    }, LEFTOVERS_MS).unref();
  }

  #become(task: Task, status: SidecarStatus): void {
    task.status = status;
    if (isTerminal(status)) task.finishedAt = Date.now();
    this.#report(task);
    this.#store.save(task);
    if (isAtRest(status)) this.#store.commitIfPossible();
  }

  /** The newest thousand that went well are enough of a memory, and fewer if they had very many files. */
  #sweep({ kind }: Task): void {
    const isOld = (task: Task) =>
      task.kind === kind && !isKept(task.clientRef) && (task.status === Finish || task.status === Cancel);
    const ended = [...this.#tasks.values()].filter(isOld).toSorted((a, b) => b.finishedAt - a.finishedAt);
    let files = 0;
    for (const [at, task] of ended.entries()) {
      // The newest one stays, and takes no room from the others.
      if (at >= KEPT || (at > 0 && files + task.fileCount > KEPT_FILES)) this.#forget(task);
      else if (at > 0) files += task.fileCount;
    }
  }

  #forget(task: Task): void {
    this.#tasks.delete(task.id);
    this.#sessions.delete(task.id);
    clearTimeout(this.#reports.get(task.id));
    this.#reports.delete(task.id);
    // One that has failed was kept as far as it had come.
    task.leavesParts ||= task.kind === "download" && task.status === Fail;
    // Files may still be found for a cancelled one. With its number free already, they would be those of the next task.
    task.isRemoved = true;
    this.#store.save(task);
    this.#tidy(task);
    this.#events.onRemoved(task.id);
  }

  #reportSoon(task: Task): void {
    if (this.#reports.has(task.id) || isAtRest(task.status)) return;
    this.#reports.set(
      task.id,
      setTimeout(() => this.#report(task), REPORT_MS),
    );
  }

  #report(task: Task): void {
    clearTimeout(this.#reports.get(task.id));
    this.#reports.delete(task.id);
    task.updatedAt = Math.max(Date.now(), task.updatedAt + 1);
    this.#events.onUpdated(this.#view(task));
  }

  #view(task: Task): SidecarTaskView {
    const run = this.#runs.get(task.id);
    const {
      no: _,
      sources: _s,
      doneSize,
      growing: _g,
      leavesParts: _p,
      isRemoved: _r,
      links: _l,
      route,
      ...plain
    } = task;
    const named = this.#store.files(task, 0, NAMES_IN_VIEW);
    let length = 0;
    const files = named.filter((file) => (length += file.rel.length + file.place.length) <= NAMES_LENGTH);
    return {
      ...plain,
      ...(route && { route }),
      currentIndex: this.#store.firstUnfinished(task),
      completeSize: run ? run.completeSize : doneSize,
      speed: run && task.status === Doing ? run.speed : 0,
      fileNames: files.map(({ rel }) => rel),
      fileSizes: files.map(({ size }) => size),
      fileLocals: files.map((file) => localOf(task, file)),
      fileSkips: files.map(({ state }) => state === FILE_STATE.skipped),
      fileStates: files.map(({ state }) => STATE_NAMES[state] ?? "failed"),
      account: this.#store.account(task),
    };
  }
}

const deviceOf = ({ route }: Task): string => snKey(route?.deviceSn ?? "");

/** Recordings and albums have work of their own with what has ended. */
const isKept = (ref: string) => [CLIENT_REFS.meeting, CLIENT_REFS.album].some((begin) => ref.startsWith(begin));

/** Until a file has its place, the place that it was to have is nobody's business. */
const localOf = (task: Task, { place, state }: TaskFile) =>
  task.kind === "download" && state !== FILE_STATE.waiting ? place : "";

const STATE_NAMES: Record<number, "waiting" | "done" | "skipped"> = {
  [FILE_STATE.waiting]: "waiting",
  [FILE_STATE.done]: "done",
  [FILE_STATE.skipped]: "skipped",
};

const rowOf = (task: Task, file: TaskFile, moving: number | undefined): SidecarFileRow => ({
  at: file.at,
  rel: file.rel,
  size: file.size,
  sent: file.state === FILE_STATE.waiting ? (moving ?? 0) : file.size,
  local: localOf(task, file),
  done: file.state === FILE_STATE.done || file.state === FILE_STATE.skipped,
  failed: file.state === FILE_STATE.failed || file.state === FILE_STATE.unread,
  error: file.error,
  skipped: file.state === FILE_STATE.skipped,
  serverPath: task.kind === "upload" ? file.place : "",
  isFolder: isClosedFolder(file),
});

/** Absolute paths only: a relative one would depend on where this process was started. */
export const localPath = (value: unknown): string | undefined => {
  const path = text(32_768)(value);
  return path && isAbsolute(path) && !path.includes("\0") ? resolve(path) : undefined;
};

export const readSource = record({
  path: matching(/^\//, 32_768),
  name: optional(filledText(8192)),
  size: optional(count),
  isDirectory: optional(flag),
});
