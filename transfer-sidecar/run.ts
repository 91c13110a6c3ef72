import { mkdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { isDiskFull } from "#shared/disk-full.ts";
import { MOST_NAMED } from "#shared/transfer/account.ts";
import { downloadFile } from "./download-file.ts";
import type { Session } from "./device-line.ts";
import { AT_ONCE, Fault, targetFault } from "./faults.ts";
import { findFiles, makeFolderThere, unread } from "./find-files.ts";
import { type FolderBook, makeFolder } from "./local-folders.ts";
import { localSegments } from "./local-names.ts";
import type { Slots } from "./slots.ts";
import { FILE_STATE, type NewFile, pathOf, type Store, type Task, type TaskFile } from "./store.ts";
import { uploadFile } from "./upload-file.ts";

type Around = {
  store: Store;
  /** Requests to the device, of all its tasks together. */
  requests: Slots;
  /** Something about the task has moved. */
  onMoved: () => void;
};

const MOST_AT_ONCE = 8;
/** Files of this size fill a line by themselves. */
const BIG = 8 * 1024 * 1024;
const MOST_BIG_AT_ONCE = 2;
const FOUND_AT_ONCE = 500;
const READ_AT_ONCE = 200;
const SPEED_MS = 3000;
const COUNT_MS = 3000;

/** One go at what a task has still to do. */
export class Run {
  readonly over: Promise<Fault | undefined>;
  /** Bytes of the files that are on their way, by their place in the task. */
  readonly moving = new Map<number, number>();
  readonly #task: Task;
  readonly #session: Session;
  readonly #around: Around;
  readonly #stop = new AbortController();
  /** Files are looked for a little longer than they move, so that everybody hears how many are missing. */
  readonly #search = new AbortController();
  readonly #samples: { time: number; bytes: number }[] = [];
  readonly #folders: FolderBook = {
    note: (paths) => this.#around.store.noteFolders(this.#task, paths),
    isNoted: (path) => this.#around.store.isNoted(path),
  };
  /** Bytes that have moved in this go; for the speed. */
  #moved = 0;
  #news: (() => void) | undefined;

  constructor(task: Task, session: Session, around: Around) {
    this.#task = task;
    this.#session = session;
    this.#around = around;
    this.over = this.#play();
  }

  /** The user may never go on with a paused one, and wants to know what is there. */
  stop(isPause: boolean, byUser: boolean): void {
    const reason = new Fault(byUser ? "STOPPED" : AT_ONCE, true);
    this.#stop.abort(reason);
    if (isPause) this.#search.abort(reason);
  }

  get completeSize(): number {
    let sum = this.#task.doneSize;
    for (const sent of this.moving.values()) sum += sent;
    return Math.min(sum, this.#task.totalSize);
  }

  /** Bytes in a second, over the last seconds. */
  get speed(): number {
    const time = performance.now();
    const samples = this.#samples;
    samples.push({ time, bytes: this.#moved });
    while (samples.length > 2 && samples[1]!.time < time - SPEED_MS) samples.shift();
    const [first] = samples;
    const span = time - first!.time;
    return span < 200 ? 0 : ((this.#moved - first!.bytes) * 1000) / span;
  }

  /** Settles when nothing moves any more; answers what was in the way of all files. */
  async #play(): Promise<Fault | undefined> {
    let fault: Fault | undefined;
    const fail = (error: unknown) => {
      fault ??= error instanceof Fault ? error : new Fault(isDiskFull(error) ? "DISK_FULL" : messageOf(error), true);
      this.#stop.abort(fault);
    };
    let isFound = !this.#task.expanding;
    const foundAll = () => {
      isFound = true;
      this.#news?.();
    };
    const finding = isFound ? undefined : this.#find().catch(fail).finally(foundAll);
    const lanes = new Set<Promise<void>>();
    const news = () => new Promise<void>((resolve) => (this.#news = resolve));
    const { signal } = this.#stop;
    let searching: NodeJS.Timeout | undefined;
    const stopped = () => {
      searching = setTimeout(() => this.#search.abort(signal.reason), COUNT_MS);
      this.#news?.();
    };
    signal.addEventListener("abort", stopped, { once: true });
    let last = -1;
    let ahead: TaskFile[] = [];
    while (!signal.aborted) {
      const next = news();
      if (!ahead.length) ahead = this.#around.store.waiting(this.#task, last, READ_AT_ONCE);
      const [file] = ahead;
      if (!file && isFound && !lanes.size) break;
      if (!file || lanes.size >= (file.size > BIG ? MOST_BIG_AT_ONCE : MOST_AT_ONCE)) {
        await next;
        continue;
      }
      ahead.shift();
      last = file.at;
      const lane = this.#move(file)
        .catch(fail)
        .finally(() => {
          lanes.delete(lane);
          this.#news?.();
        });
      lanes.add(lane);
    }
    await Promise.all([...lanes, finding]);
    clearTimeout(searching);
    if (!signal.aborted) await this.#makeEmptyFolders().catch(fail);
    return fault ?? (signal.aborted ? (signal.reason as Fault) : undefined);
  }

  async #makeEmptyFolders(): Promise<void> {
    const { store } = this.#around;
    const task = this.#task;
    const { signal } = this.#stop;
    for (const { source, rel } of store.owedFolders(task))
      try {
        signal.throwIfAborted();
        if (task.kind === "upload") {
          await makeFolderThere(posix.join(task.targetPath, rel), { session: this.#session, signal });
          continue;
        }
        const path = join(task.localDir, ...localSegments(rel));
        // It came from the device, so it stays whatever becomes of the rest.
        const note: FolderBook["note"] = (paths) => this.#folders.note(paths.filter((one) => one !== path));
        await makeFolder(task.localDir, path, { ...this.#folders, note });
        // Fails where a file has its name.
        await mkdir(path, { recursive: true });
      } catch (error) {
        const fault = targetFault(error);
        if (!(fault instanceof Fault) || fault.ofAll) throw fault;
        store.addFiles(task, [unread(source, rel, fault, "closed folder")]);
      }
  }

  async #find(): Promise<void> {
    const { store, onMoved } = this.#around;
    const task = this.#task;
    let found: NewFile[] = [];
    let told = 0;
    let folders = 0;
    const links = { count: task.links?.count ?? 0, names: [...(task.links?.names ?? [])] };
    const keep = () => {
      store.addFiles(task, found);
      store.save(task);
      // Nothing may begin that a later process couldn't find.
      store.commit();
      found = [];
      told = performance.now();
      onMoved();
      this.#news?.();
    };
    const onNamed = () => store.keepSources(task, task.sources);
    const line = { session: this.#session, signal: this.#search.signal, onNamed, folders: this.#folders };
    for await (const one of findFiles(task, line)) {
      if ("link" in one) {
        if (links.count++ < MOST_NAMED) links.names.push(one.link);
      } else if ("empty" in one) {
        folders++;
        store.oweFolder(task, one.empty);
      } else found.push(one);
      if (found.length >= FOUND_AT_ONCE || (found.length && performance.now() - told > 200)) keep();
    }
    line.signal.throwIfAborted();
    if (links.count) task.links = links;
    task.expanding = false;
    store.keepSources(task, []);
    keep();
    if (task.fileCount === 0 && folders === 0) throw new Fault("SOURCE_EMPTY", true);
  }

  async #move(file: TaskFile): Promise<void> {
    const { store, requests, onMoved } = this.#around;
    const task = this.#task;
    const { signal } = this.#stop;
    const planned = file.size;
    let before = 0;
    let keepSlot = () => {};
    const onSent = (bytes: number) => {
      keepSlot();
      this.#moved += Math.max(0, bytes - before);
      before = bytes;
      this.moving.set(file.at, bytes);
      onMoved();
    };
    const save = () => store.saveFile(task, file);
    const saveSurely = () => {
      save();
      store.commit();
      return store.flush();
    };
    try {
      signal.throwIfAborted();
      await requests.run(async (onSlotMoved) => {
        signal.throwIfAborted();
        keepSlot = onSlotMoved;
        if (task.kind === "upload") {
          const isKnownThere = file.sent > 0;
          // From here on the device may have some of it, whatever we still hear.
          file.sent = 1;
          if (!isKnownThere && planned > BIG) save();
          const sent = await uploadFile(task, file, { session: this.#session, signal, isKnownThere, onSent });
          if (sent.skipped) file.state = FILE_STATE.skipped;
          else Object.assign(file, { state: FILE_STATE.done, place: sent.place, size: sent.size });
        } else {
          const around = { session: this.#session, signal, onSent, save, saveSurely, folders: this.#folders };
          const saved = await downloadFile(task, file, around);
          Object.assign(file, { state: saved.skipped ? FILE_STATE.skipped : FILE_STATE.done, place: saved.place });
        }
      });
      task.completeFileCount++;
      if (file.state === FILE_STATE.skipped) task.skipCount++;
    } catch (error) {
      if (signal.aborted || !(error instanceof Fault) || error.ofAll) {
        save();
        if (signal.aborted) return;
        if (error instanceof Fault && !task.errorPath) task.errorPath = pathOf(task, file);
        throw error;
      }
      Object.assign(file, { state: FILE_STATE.failed, error: error.code });
    } finally {
      this.moving.delete(file.at);
    }
    task.totalSize += file.size - planned;
    if (file.state !== FILE_STATE.failed) task.doneSize += file.size;
    store.saveFile(task, file);
    store.save(task);
    onMoved();
  }
}

const messageOf = (error: unknown) =>
  (error as NodeJS.ErrnoException).code ?? (error instanceof Error ? error.message : String(error)).slice(0, 200);
