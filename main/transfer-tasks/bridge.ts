import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { waitAtMost } from "#shared/within-time.ts";
import { Listeners } from "#shared/listeners.ts";
import type { Log, Off } from "#platform/shell.ts";
import { jsonFileKeptTwice } from "#platform/state-file.ts";
import type { DesktopDownloadRequest, RunContext, UploadRequest } from "#shared/bridge/task-calls.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { InTurn } from "#shared/in-turn.ts";
import { count, isRecord, list, openRecord } from "#shared/readers.ts";
import {
  CLIENT_REFS,
  type ConflictPolicy,
  isAtRest,
  isTerminal,
  modeOf,
  SIDECAR_STATUS,
  sidecarFileRow,
  type SidecarFileRow,
  sidecarTaskView,
  type SidecarTaskView,
} from "#shared/transfer/sidecar-protocol.ts";
import type { TaskCenterSubtask, TaskCenterTask } from "#shared/transfer/task-center.ts";
import { assertUploadRel } from "#shared/transfer/upload-name.ts";
import { recordMainDiagnosticAction } from "../diagnostics/recent-actions.ts";
import { describeWith } from "../diagnostics/surroundings.ts";
import type { AccountSession } from "../account-session/account-session.ts";
import { downloadName } from "./download-names.ts";
import { isSidecarRunUncertain, RouteLeases, type TaskRouteLease } from "./route-leases.ts";
import { routedParams } from "./sidecar-abilities.ts";
import { SidecarManager } from "./sidecar-manager.ts";
import { type Program, sidecarProgram } from "./sidecar-program.ts";
import { RetryNotAppliedError } from "./task-errors.ts";
import {
  applyTaskFollowUp,
  directionOf,
  factsOf,
  followUpChild,
  sidecarChildAt,
  sidecarTaskToCenter,
  type SidecarTaskFollowUp,
} from "./task-records.ts";
import {
  type NotificationScope,
  noticeJournal,
  type TransferNoticeEvent,
  TransferNotices,
} from "./transfer-notices.ts";

/** A recording that leaves while it is made. */
export type GrowingUpload = {
  path: string;
  /** Its name below the target folder. */
  rel: string;
  targetDir: string;
  title?: string;
  /** Names the same recording in every later call. */
  taskKey: string;
  clientRef: string;
  tickMs?: number;
  conflictPolicy?: ConflictPolicy;
};

type Options = {
  /** Holds all data of the user. */
  folder: string;
  log: Log;
  program?: () => Program;
  account: Pick<AccountSession, "session" | "onChanged" | "isLeaving">;
  /** Tells the user how a transfer has ended. */
  notifyTask: (event: TransferNoticeEvent) => void;
};

/** What the other parts of the host add to what the sidecar reports. */
type Hooks = {
  /** These tasks have changed, or are gone. */
  onChanged?: (taskIds: readonly string[]) => void;
  onViewRemoved?: (view: SidecarTaskView) => void;
  /** An album upload owes something from its first view on. */
  albumFollowUp?: (view: SidecarTaskView) => SidecarTaskFollowUp | undefined;
  /** A failure that mends itself is no news. */
  suppressesFailureNotice?: (task: TaskCenterTask) => boolean;
  /** The user tries a batch of an import again, which is the import's work. */
  retryImport?: (importId: string, context: RunContext) => Promise<void>;
  /** The user cancels a batch, and means the import. */
  cancelImport?: (importId: string) => Promise<unknown>;
};

const INITIAL_SYNC_TIMEOUT_MS = 5000;
const RETRY_APPLIED_TIMEOUT_MS = 10_000;
const CHILDREN_PAGE_LIMIT = 1000;
/** Imports and recordings clear away what they have moved when they need it no more. */
const OF_OTHERS = [CLIENT_REFS.contextImport, CLIENT_REFS.meeting];
const taskList = openRecord({ tasks: list(sidecarTaskView, 1_000_000) });
const filePage = openRecord({ items: list(sidecarFileRow, CHILDREN_PAGE_LIMIT), total: count });

/** Owns the tasks of the sidecar. Every other part of the host moves files through it. */
export class SidecarTransferBridge {
  readonly hooks: Hooks = {};
  readonly leases: RouteLeases;
  readonly #manager: SidecarManager;
  readonly #notices: TransferNotices;
  readonly #log: Log;
  readonly #account: Options["account"];
  readonly #runs = new InTurn();
  readonly #listeners = new Listeners<[task: TaskCenterTask, view: SidecarTaskView]>((error) =>
    this.#log("error", "[tasks] somebody couldn't take a change of a task", error),
  );
  readonly #followUps = new Map<string, SidecarTaskFollowUp>();
  readonly #stops = new BoundedMap<string, number>(10_000);
  #views = new Map<string, SidecarTaskView>();
  /** Late reports don't bring these back. */
  readonly #removed = new Set<string>();
  #areSynced = false;
  #starting: Promise<void> | undefined;

  constructor({ folder, log, program = sidecarProgram, account, notifyTask }: Options) {
    this.#log = log;
    this.#manager = new SidecarManager({ folder, program });
    this.leases = new RouteLeases({
      call: (method, params) => this.#manager.call(method, params),
      settleRun: () => this.#manager.settleUncertainRun(),
      resync: () => this.resync(),
      viewOf: (taskId) => this.#views.get(taskId),
      log,
    });
    this.#notices = new TransferNotices({
      journal: jsonFileKeptTwice(join(folder, "transfer-notices.json"), noticeJournal, log),
      session: () => sessionOf(account),
      notifyTask,
      settled: (view) => this.#settledTask(view),
    });
    describeWith("desktop_task_center", () => {
      const { Init, Doing, Fail, Pause } = SIDECAR_STATUS;
      const views = [...this.#views.values()];
      const count = (kind: string | undefined, ...statuses: string[]) =>
        views.filter((view) => statuses.includes(view.status) && (!kind || directionOf(view) === kind)).length;
      return {
        loaded: this.#areSynced,
        total_count: views.length,
        running_count: count(undefined, Init, Doing),
        failed_count: count(undefined, Fail),
        paused_count: count(undefined, Pause),
        upload_running_count: count("upload", Init, Doing),
        upload_failed_count: count("upload", Fail),
        download_running_count: count("download", Init, Doing),
        download_failed_count: count("download", Fail),
      };
    });
    this.#account = account;
    account.onChanged(() => {
      // What ended before anybody had signed in can be told now.
      this.retellEnds();
      // Everybody sees their own tasks, and what a sign-out has interrupted goes on with the same account.
      this.hooks.onChanged?.([...this.#views.keys()]);
      for (const view of this.#views.values()) this.#tell(view);
      this.#forgetOthers();
    });
    const { hooks } = this.#manager;
    hooks.fileOrigin = (id) => this.leases.fileOrigin(id);
    hooks.onTaskUpdated = (task) => {
      const view = sidecarTaskView(task);
      if (view) this.#updated(view);
    };
    hooks.onTaskRemoved = (taskId) => this.#gone([taskId]);
    hooks.onExited = () => this.leases.exited();
    hooks.onRestarted = () => void this.resync();
  }

  get areViewsSynced(): boolean {
    return this.#areSynced;
  }

  /** The process that moves the bytes, while it runs. */
  get process(): { pid: number } | undefined {
    return this.#manager.running;
  }

  /** Settles when the sidecar runs and its tasks are known. */
  ensureStarted(): Promise<void> {
    if (this.#manager.isRunning && this.#areSynced) return Promise.resolve();
    this.#starting ??= this.#manager
      .start()
      .then(() => this.resync())
      .finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  /** Waits for the first list, but never long: a sidecar that can't start mustn't hold the task center. */
  async runInitialSync(): Promise<void> {
    if (!this.hasBegun()) return;
    const started = this.ensureStarted().catch((error: unknown) =>
      this.#log("error", "[sidecar] initial task sync failed", error),
    );
    await waitAtMost(INITIAL_SYNC_TIMEOUT_MS, started);
  }

  /** Whether there can be any tasks. Without them no process has to run. */
  hasBegun(): boolean {
    return this.#manager.running !== undefined || this.#manager.hasTasks();
  }

  /** Takes over the tasks as the sidecar has them. */
  async resync(): Promise<void> {
    let tasks: SidecarTaskView[];
    try {
      const read = taskList(await this.#manager.call("task.list"));
      if (!read) throw new Error("the list can't be read");
      ({ tasks } = read);
    } catch (error) {
      this.#areSynced = false;
      this.#log("warning", "[sidecar] task.list resync failed", error);
      return;
    }
    const listed = new Set(tasks.map(({ id }) => id));
    for (const id of this.#removed) if (!listed.has(id)) this.#removed.delete(id);
    const before = this.#views;
    this.#views = new Map(tasks.filter(({ id }) => !this.#removed.has(id)).map((view) => [view.id, view]));
    this.#areSynced = true;
    for (const view of this.#views.values()) {
      if (isAtRest(view.status)) this.leases.release(view.id);
      this.#notices.see(view, "recovery");
    }
    this.hooks.onChanged?.([...new Set([...before.keys(), ...this.#views.keys()])]);
    for (const view of this.#views.values()) this.#tell(view);
    this.#forgetOthers();
  }

  /** What has ended goes with the sign-out of its account. What hasn't waits for it. */
  #forgetOthers(): void {
    const { session, isLeaving } = this.#account;
    // Who only has to sign in again finds everything as it was.
    if (session.state !== "active" && !(session.state === "signed-out" && isLeaving)) return;
    const owner = session.state === "active" ? session.ownerId : "";
    const isOver = (view: SidecarTaskView) =>
      view.owner !== "" &&
      view.owner !== owner &&
      !OF_OTHERS.some((begin) => view.clientRef.startsWith(begin)) &&
      ["completed", "cancelled"].includes(this.toCenter(view).status);
    for (const view of [...this.#views.values()].filter(isOver))
      this.remove(view.id).catch((error: unknown) =>
        this.#log("warning", "[tasks] an ended task of another account is still there", error),
      );
    // What those have left on a drive that was taken out isn't cleared away any more. Other sidecars may not know this.
    if (this.#manager.isRunning) this.#manager.call("tasks.forgetOthers", { owner }).catch(() => {});
  }

  /** Whose session it is has changed, or a failure doesn't mend itself: some ends can be told now. */
  retellEnds(taskIds: Iterable<string> = this.#views.keys()): void {
    for (const id of taskIds) {
      const view = this.#views.get(id);
      if (view) this.#notices.see(view, "recovery");
    }
  }

  async shutdown(): Promise<void> {
    await this.#manager.shutdown();
    this.leases.end();
  }

  viewOf(taskId: string): SidecarTaskView | undefined {
    return this.#views.get(taskId);
  }

  views(): Iterable<SidecarTaskView> {
    return this.#views.values();
  }

  list(): TaskCenterTask[] {
    return [...this.#views.values()].map((view) => this.toCenter(view));
  }

  findTask(taskId: string): TaskCenterTask | undefined {
    const view = this.#views.get(taskId);
    return view && this.toCenter(view);
  }

  findByClientRef(ref: string): SidecarTaskView | undefined {
    return [...this.#views.values()].findLast(({ clientRef }) => clientRef === ref);
  }

  onViewUpdated(listener: (task: TaskCenterTask, view: SidecarTaskView) => void): Off {
    return this.#listeners.add(listener);
  }

  toCenter(view: SidecarTaskView): TaskCenterTask {
    const isFinished = view.status === SIDECAR_STATUS.Finish;
    const followUp = this.followUpOf(view.id);
    const task = applyTaskFollowUp(sidecarTaskToCenter(view, view.route?.deviceSn), isFinished, followUp);
    const isAttaching = isFinished && followUp?.state === "pending" && view.clientRef.startsWith(CLIENT_REFS.album);
    return isAttaching ? { ...task, albumAttaching: true } : task;
  }

  /** An upload of files and folders, or of files under the names that the request gives them. */
  async enqueueUpload(
    request: Omit<UploadRequest, "baseUrl" | "accessToken" | "deviceSn">,
    lease: TaskRouteLease,
    {
      scope,
      clientRef = request.dedupeKey,
    }: { scope?: NotificationScope | undefined; clientRef?: string | undefined } = {},
  ): Promise<TaskCenterTask> {
    const { files, conflictPolicy, targetDir, title } = request;
    const mode = modeOf(conflictPolicy);
    const entries = () =>
      files
        .filter(({ isDirectory }) => !isDirectory)
        .map(({ path, name, conflictPolicy: own }) => {
          assertUploadRel(name);
          return { path, rel: name, ...(own && modeOf(own) !== mode && { mode: modeOf(own) }) };
        });
    const what = request.preserveRelativePaths ? { entries: entries() } : { sources: files.map(({ path }) => path) };
    const params = {
      ...(title && { name: title }),
      targetPath: targetDir,
      mode,
      ...what,
      ...(clientRef && { clientRef }),
    };
    return this.#enqueue("upload.enqueue", params, lease, scope);
  }

  enqueueDownload(
    { files, targetDir, conflictPolicy }: Pick<DesktopDownloadRequest, "files" | "targetDir" | "conflictPolicy">,
    lease: TaskRouteLease,
    { scope, title }: { scope?: NotificationScope | undefined; title?: string | undefined } = {},
  ): Promise<TaskCenterTask> {
    // A file saved under another name gets that one alone, so nothing else of its device's name is ever touched.
    const sources = files.map(({ path, filename, size, isDirectory }) => {
      const name = isDirectory ? "" : downloadName(filename);
      return { path, size, isDirectory, ...(name && { name }) };
    });
    const params = { ...(title && { name: title }), localDir: targetDir, mode: modeOf(conflictPolicy), sources };
    return this.#enqueue("download.enqueue", params, lease, scope);
  }

  async enqueueGrowingUpload(upload: GrowingUpload, lease: TaskRouteLease): Promise<TaskCenterTask> {
    const { path, rel, targetDir, title, taskKey, clientRef, tickMs = 1000, conflictPolicy } = upload;
    assertUploadRel(rel);
    const entries = [{ path, rel, taskKey, growing: true }];
    const named = { ...(title && { name: title }), targetPath: targetDir, mode: modeOf(conflictPolicy) };
    return this.#enqueue("upload.enqueue", { ...named, entries, tickMs, clientRef }, lease, undefined);
  }

  /** The recording has ended: what its file holds now is all of it. */
  async finishUpload(taskId: string): Promise<void> {
    await this.ensureStarted();
    const route = this.#views.get(taskId)?.route;
    await this.#manager.call("upload.finish", { taskId, ...(route && { route }) });
  }

  /** Continues a paused task, or tries a failed one again. With `requireApplied` it fails unless the task has moved. */
  run(
    op: "resume" | "retry",
    taskId: string,
    lease: TaskRouteLease,
    { scope, requireApplied = false }: { scope?: NotificationScope | undefined; requireApplied?: boolean } = {},
  ): Promise<void> {
    return this.#runs.run(taskId, () =>
      this.#onLease(lease, async () => {
        const before = this.#views.get(taskId);
        if (!before) throw new RetryNotAppliedError("there is no such task");
        this.leases.assertFits(lease, before.route?.deviceSn ?? lease.route.deviceSn, before.route);
        this.#notices.runs(taskId, scope, before.finishedAt);
        await this.leases.callRouteRun(`task.${op}`, this.#routed({ taskId }, lease), lease);
        this.leases.adopt(taskId, lease);
        if (requireApplied) await this.#moved(taskId, before);
        // A small task may have ended already.
        const view = this.#views.get(taskId);
        if (view && isAtRest(view.status)) this.leases.release(taskId, lease);
      }),
    );
  }

  /**
   * A task that was found running after its start got no answer: from now on it ends with this way, as any other does.
   * False when it doesn't run any more.
   */
  adoptRunningRoute(taskId: string, lease: TaskRouteLease): Promise<boolean> {
    return this.#runs.run(taskId, () =>
      this.#onLease(lease, async () => {
        const view = this.#views.get(taskId);
        if (!view?.route || isAtRest(view.status)) return false;
        if (this.leases.isHeld(taskId)) return true;
        this.leases.assertFits(lease, view.route.deviceSn, view.route);
        if (lease.route.origin !== view.route.origin)
          throw new Error("TASK_ROUTE_MISMATCH: active task origin cannot change without resume/retry");
        this.leases.adopt(taskId, lease);
        return true;
      }),
    );
  }

  /** What the user has paused stays so; anything else may go on by itself. */
  async pause(taskId: string, { byUser = false } = {}): Promise<void> {
    await this.ensureStarted();
    await this.#manager.call("task.pause", { taskId, byUser });
  }

  /** After what is being done to the task right now: a retry that has just left would outlive the user's stop. */
  afterRun(taskId: string, work: () => Promise<void>): Promise<void> {
    return this.#runs.run(taskId, work);
  }

  /** The user has stopped the task; whatever is still being prepared for it has to give way. */
  noteStop(taskId: string): void {
    this.#stops.set(taskId, this.stopsOf(taskId) + 1);
  }

  stopsOf(taskId: string): number {
    return this.#stops.get(taskId) ?? 0;
  }

  /** Whether it was begun by the account that is signed in. */
  isOwnTask(taskId: string): boolean {
    const { owner = "" } = this.#views.get(taskId) ?? {};
    const session = sessionOf(this.#account);
    if (owner === "") return this.#notices.isOwn(taskId);
    return typeof session === "object" && session.ownerId === owner;
  }

  async cancel(taskId: string): Promise<void> {
    await this.ensureStarted();
    await this.#manager.call("task.cancel", { taskId });
  }

  async remove(taskId: string): Promise<void> {
    const view = this.#views.get(taskId);
    if (!view || !isTerminal(view.status) || this.#owes(view)) return;
    this.#removed.add(taskId);
    try {
      await this.#manager.call("task.remove", { taskId });
      this.#gone([taskId]);
    } catch (error) {
      this.#removed.delete(taskId);
      throw error;
    }
  }

  /** Removes what has ended. Recordings stay: their own screen tells of them. */
  async clear(
    mode: "completed" | "failed" | "all",
    tab: "upload" | "download",
    keep: (taskId: string) => boolean = () => false,
  ): Promise<void> {
    const { Finish, Fail, Cancel } = SIDECAR_STATUS;
    const chosen = [...this.#views.values()].filter((view) => {
      if (!isTerminal(view.status) || keep(view.id) || this.#owes(view)) return false;
      if (view.clientRef.startsWith(CLIENT_REFS.meeting)) return false;
      if ((view.kind === "download") !== (tab === "download")) return false;
      const hasFailed =
        view.status === Fail || (view.status === Finish && this.followUpOf(view.id)?.state === "failed");
      if (mode === "all") return true;
      return mode === "failed" ? hasFailed : !hasFailed && [Finish, Cancel].some((status) => status === view.status);
    });
    await Promise.allSettled(chosen.map(({ id }) => this.remove(id)));
  }

  followUpOf(taskId: string): SidecarTaskFollowUp | undefined {
    const known = this.#followUps.get(taskId);
    const view = known ? undefined : this.#views.get(taskId);
    return known ?? (view && this.hooks.albumFollowUp?.(view));
  }

  setFollowUp(taskId: string, followUp: SidecarTaskFollowUp | undefined): void {
    if (followUp) this.#followUps.set(taskId, followUp);
    else this.#followUps.delete(taskId);
    const view = this.#views.get(taskId);
    if (!view) return;
    if (followUp && followUp.state !== "pending") this.#notices.see(view, "live");
    this.hooks.onChanged?.([taskId]);
    this.#tell(view);
  }

  /** A page of the task's files as they are shown; of a task that has ended those first that are missing. */
  async children(
    taskId: string,
    offset: number,
    limit: number,
  ): Promise<{ items: TaskCenterSubtask[]; total: number }> {
    const view = this.#views.get(taskId);
    if (!view) return { items: [], total: 0 };
    const facts = factsOf(view);
    const from = Math.max(0, Math.trunc(offset));
    const { items, total } = await this.filesRaw(taskId, from, limit, isTerminal(view.status));
    const isFinished = view.status === SIDECAR_STATUS.Finish;
    const followUp = this.followUpOf(taskId);
    const rows = items.map((file, row) => {
      const { at = from + row } = file;
      return followUpChild(sidecarChildAt(facts, at, file), at, isFinished, followUp);
    });
    return { items: rows, total };
  }

  /** A page of the task's files as the sidecar knows them. */
  async filesRaw(
    taskId: string,
    offset: number,
    limit: number,
    byNeed = false,
  ): Promise<{ items: SidecarFileRow[]; total: number }> {
    const page = {
      offset: Math.max(0, Math.trunc(offset)),
      limit: Math.min(CHILDREN_PAGE_LIMIT, Math.max(1, Math.trunc(limit))),
    };
    const read = filePage(await this.#manager.call("task.files", { taskId, ...page, byNeed }));
    if (!read) throw new Error("the task's files can't be read");
    return read;
  }

  #routed(params: Readonly<Record<string, unknown>>, lease: TaskRouteLease) {
    return routedParams(params, lease, this.#manager.features());
  }

  /** Reserves the way for the length of a command. It goes back unless a task has adopted it. */
  async #onLease<T>(lease: TaskRouteLease, work: () => Promise<T>): Promise<T> {
    this.leases.reserve(lease);
    try {
      await this.ensureStarted();
      return await work();
    } finally {
      this.leases.endReservation(lease);
    }
  }

  #enqueue(
    method: "upload.enqueue" | "download.enqueue",
    params: { clientRef?: string; targetPath?: string; localDir?: string } & Record<string, unknown>,
    lease: TaskRouteLease,
    scope: NotificationScope | undefined,
  ): Promise<TaskCenterTask> {
    return this.#onLease(lease, () =>
      this.#notices.beginning(scope, async (named) => {
        const clientRef = params.clientRef ?? `transfer:${randomUUID()}`;
        const session = scope ?? sessionOf(this.#account);
        const owner = typeof session === "object" && { owner: session.ownerId };
        const answer = await this.leases
          .callRouteRun(method, this.#routed({ ...params, ...owner, clientRef }, lease), lease)
          .catch((error: unknown) => {
            // The sidecar was started anew and tells by the reference whether it had taken it.
            const taken = isSidecarRunUncertain(error) && this.#areSynced && this.findByClientRef(clientRef);
            if (!taken) throw error;
            return { taskId: taken.id };
          });
        const taskId: unknown = isRecord(answer) ? answer["taskId"] : undefined;
        if (typeof taskId !== "string" || !taskId) throw new Error("sidecar enqueue returned no taskId");
        // The report of a new task leaves before this answer.
        const view = this.#views.get(taskId);
        if (!view) throw new Error("the sidecar doesn't report its new task");
        // One that was known already, by its reference, keeps the way that it has.
        if (!isAtRest(view.status) && !this.leases.isHeld(taskId)) this.leases.adopt(taskId, lease);
        recordMainDiagnosticAction("task.enqueue", { type: method.split(".")[0] });
        named(taskId);
        // One that was interrupted at once can go on now that it is known whose it is.
        this.#tell(view);
        return this.toCenter(view);
      }),
    );
  }

  #updated(view: SidecarTaskView): void {
    if (this.#removed.has(view.id)) return;
    this.#views.set(view.id, view);
    if (isAtRest(view.status)) this.leases.release(view.id);
    this.#tell(view);
    this.#notices.see(view, "live");
    this.hooks.onChanged?.([view.id]);
  }

  #tell(view: SidecarTaskView): void {
    this.#listeners.tell(this.toCenter(view), view);
  }

  #gone(taskIds: readonly string[]): void {
    for (const id of taskIds) {
      this.#removed.add(id);
      this.leases.release(id);
      const view = this.#views.get(id);
      this.#views.delete(id);
      this.#followUps.delete(id);
      if (view) this.hooks.onViewRemoved?.(view);
    }
    this.#notices.forget(taskIds);
    this.hooks.onChanged?.(taskIds);
  }

  /** It has moved its bytes and isn't done yet. */
  #owes(view: SidecarTaskView): boolean {
    return view.status === SIDECAR_STATUS.Finish && this.followUpOf(view.id)?.state === "pending";
  }

  #settledTask(view: SidecarTaskView): TaskCenterTask | undefined {
    if (view.clientRef.startsWith(CLIENT_REFS.contextImport) || this.#owes(view)) return undefined;
    const task = this.toCenter(view);
    return task.status === "failed" && this.hooks.suppressesFailureNotice?.(task) ? undefined : task;
  }

  /** The sidecar has acted: the task has another state, or another time, than before. */
  async #moved(taskId: string, before: SidecarTaskView): Promise<void> {
    const hasMoved = () => {
      const view = this.#views.get(taskId);
      return !view || view.status !== before.status || view.updatedAt !== before.updatedAt;
    };
    if (hasMoved()) return;
    let off: Off = () => {};
    let timer: NodeJS.Timeout | undefined;
    await new Promise<void>((resolve) => {
      off = this.onViewUpdated(() => hasMoved() && resolve());
      timer = setTimeout(resolve, RETRY_APPLIED_TIMEOUT_MS);
    });
    off();
    clearTimeout(timer);
    if (!hasMoved()) throw new RetryNotAppliedError();
  }
}

function sessionOf({ session }: Pick<AccountSession, "session">): NotificationScope | "unknown" | undefined {
  if (session.state === "unknown") return "unknown";
  return session.state === "active" ? session : undefined;
}
