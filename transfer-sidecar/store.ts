import { closeSync, existsSync, fdatasync, openSync, renameSync } from "node:fs";
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { join } from "node:path";
import { promisify } from "node:util";
import { MOST_NAMED, type TransferAccount } from "#shared/transfer/account.ts";
import type { SidecarStatus, TaskRoute } from "#shared/transfer/sidecar-protocol.ts";

/** What a task is made of before its files are known. */
export type Source = {
  path: string;
  name?: string | undefined;
  size?: number | undefined;
  isDirectory?: boolean | undefined;
};

export type Task = {
  /** Short key of its files. */
  no: number;
  id: string;
  kind: "upload" | "download";
  name: string;
  status: SidecarStatus;
  mode: number;
  targetPath: string;
  localDir: string;
  clientRef: string;
  route?: TaskRoute | undefined;
  /** Still to be turned into files. */
  sources: Source[];
  expanding: boolean;
  growing?: { tickMs: number; taskKey: string; sealed: boolean } | undefined;
  fileCount: number;
  completeFileCount: number;
  totalSize: number;
  /** Of the files that have ended. */
  doneSize: number;
  /** Files whose names were taken. */
  skipCount: number;
  /** Links that lie in its folders and aren't followed. */
  links?: { count: number; names: readonly string[] } | undefined;
  createdAt: number;
  updatedAt: number;
  finishedAt: number;
  errorCode: string;
  errorPath: string;
  /** How many things were chosen for it; a folder with all its files is one. */
  chosen: number;
  /** Otherwise whoever started it has gone, and it may go on by itself. */
  pausedByUser: boolean;
  retryCount: number;
  /** Nobody wants the files any more that it has begun on this computer's disk, and they may still be there. */
  leavesParts?: boolean | undefined;
  /** It is gone for everybody else, and only what it has left is still to be removed. */
  isRemoved?: boolean | undefined;
  /** The account for which it runs. */
  owner: string;
  /** Device paths that hold all of a download's sources. */
  sourcePaths: string[];
};

/** "unread": a source or folder whose files couldn't be found. The next try looks there again. */
export const FILE_STATE = { waiting: 0, done: 1, failed: 2, skipped: 3, unread: 4 } as const;
/** Marks an unread one that is surely a folder. */
const FOLDER = "folder";
/** The missing files first, in groups that the disk has an index for. */
const MISSING_FIRST = ["state = 4", "state = 2", "state = 0", "state IN (1, 3)"];

export type TaskFile = {
  /** Place in the task, from 0. */
  at: number;
  /** Where it comes from: a path of this computer, or of the device. */
  source: string;
  rel: string;
  size: number;
  mode: number;
  state: number;
  error: string;
  /** Where it came to lie: a path of the device, or of this computer. */
  place: string;
  /** What the part on this computer's disk was loaded from; of what couldn't be read, whether it is a folder. */
  tag: string;
  /** So much of a download is safe on the disk. */
  sent: number;
};

/** A folder of the device in which nothing lies. */
export type EmptyFolder = { source: string; rel: string };

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS tasks (no INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, record TEXT NOT NULL, sources TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS files (
    task INTEGER NOT NULL, at INTEGER NOT NULL, source TEXT NOT NULL, rel TEXT NOT NULL, size INTEGER NOT NULL,
    mode INTEGER NOT NULL, state INTEGER NOT NULL, error TEXT NOT NULL, place TEXT NOT NULL, tag TEXT NOT NULL,
    sent INTEGER NOT NULL, PRIMARY KEY (task, at)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS made_folders (task INTEGER NOT NULL, path TEXT NOT NULL, PRIMARY KEY (path, task)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS empty_folders (
    task INTEGER NOT NULL, rel TEXT NOT NULL, source TEXT NOT NULL, PRIMARY KEY (task, rel)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS unfinished ON files (task, at) WHERE state = 0;
  CREATE INDEX IF NOT EXISTS failed ON files (task, at) WHERE state = 2;
  CREATE INDEX IF NOT EXISTS unread ON files (task, at) WHERE state = 4;
  CREATE UNIQUE INDEX IF NOT EXISTS found ON files (task, rel, source);
`;
const SOON_MS = 100;
/** After a commit for which there was no room on the disk. */
const AGAIN_MS = 5000;
const FILE = "tasks.db";
/** One is enough: names of files aren't heaped up. */
const ASIDE = `${FILE}.damaged`;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/**
 * The tasks of the runs before. Damaged ones are set aside: with them nothing could be sent or loaded any more, and whoever
 * still wants theirs begins it anew.
 */
export function openStore(folder: string, onDamaged: () => void): Store {
  try {
    return new Store(folder);
  } catch (error) {
    if (!isDamage(error)) throw error;
    // The database goes last: until then the next run finds the damage again.
    for (const part of ["-wal", "-shm", ""])
      if (existsSync(join(folder, FILE + part))) renameSync(join(folder, FILE + part), join(folder, ASIDE + part));
    onDamaged();
    return new Store(folder);
  }
}

class Damage extends Error {}
/** Not a store that another process has, or that the disk doesn't give now. */
function isDamage(error: unknown): boolean {
  const code = ((error as { errcode?: number }).errcode ?? 0) & 0xff;
  return error instanceof Damage || error instanceof SyntaxError || code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

/** All tasks with their files. One process at a time; what it was told outlives that process. */
export class Store {
  readonly #db: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** What was changed since the last commit. A disk without room takes all of it back. */
  #changes: [sql: string, values: SQLInputValue[]][] = [];
  readonly #saved = new Set<Task>();
  /** Stands as long as a transaction is open. */
  #committing: NodeJS.Timeout | undefined;
  readonly #logPath: string;
  #log: number | undefined;
  #flushed: Promise<void> = Promise.resolve();
  #nextFlush: Promise<void> | undefined;

  constructor(folder: string) {
    this.#logPath = join(folder, `${FILE}-wal`);
    this.#db = new DatabaseSync(join(folder, FILE));
    try {
      // Names of files that were removed aren't left in the file either.
      this.#db.exec("PRAGMA secure_delete=ON");
      // The first write takes the lock, and nobody else gets it as long as this process lives.
      this.#db.exec("PRAGMA locking_mode=EXCLUSIVE; PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;");
      // So that only a commit needs room on the disk.
      this.#db.exec("PRAGMA cache_spill=OFF");
      this.#db.exec(`BEGIN IMMEDIATE; ${SCHEMA} COMMIT;`);
      const [found] = this.#rows<{ quick_check: string }>("PRAGMA quick_check(1)");
      if (found?.quick_check !== "ok") throw new Damage(found?.quick_check);
      this.tasks();
    } catch (error) {
      this.#db.close();
      throw error;
    }
  }

  tasks(): Task[] {
    return this.#rows<{ record: string; sources: string }>("SELECT * FROM tasks ORDER BY no").map((row) => ({
      ...(JSON.parse(row.record) as Task),
      sources: JSON.parse(row.sources) as Source[],
    }));
  }

  /** A new task with the files that are known already. It is on the disk when this returns, or there is none. */
  add(task: Omit<Task, "no">, files: readonly NewFile[]): Task {
    this.#begin();
    const [{ no }] = this.#rows("SELECT COALESCE(MAX(no), 0) + 1 AS no FROM tasks") as [{ no: number }];
    const added: Task = { ...task, no };
    this.#run("INSERT INTO tasks VALUES (?, ?, '', ?)", no, task.id, JSON.stringify(task.sources));
    this.addFiles(added, files);
    this.save(added);
    try {
      this.commit();
      // Also when the computer loses its power in this moment.
      this.#db.exec("PRAGMA wal_checkpoint(PASSIVE)");
    } catch (error) {
      this.remove(added);
      throw error;
    }
    return added;
  }

  save(task: Task): void {
    this.#begin();
    this.#saved.add(task);
    this.#writeRecord(task);
  }

  /** What is still to be turned into files. */
  keepSources(task: Task, sources: Source[]): void {
    task.sources = sources;
    this.#begin();
    this.#run("UPDATE tasks SET sources = ? WHERE no = ?", JSON.stringify(sources), task.no);
  }

  /** Adds what isn't there yet, and counts it in the task. */
  addFiles(task: Task, files: readonly NewFile[]): void {
    this.#begin();
    // One that was removed has left a gap, so that nobody else's place changes.
    const [last] = this.#rows<{ at: number }>("SELECT at FROM files WHERE task = ? ORDER BY at DESC LIMIT 1", task.no);
    let at = (last?.at ?? -1) + 1;
    for (const { source, rel, size, mode = task.mode, error = "", as } of files) {
      const state = as ? FILE_STATE[as === "skipped" ? as : "unread"] : error ? FILE_STATE.failed : FILE_STATE.waiting;
      const tag = as === "closed folder" ? FOLDER : "";
      const row = [task.no, at, source, rel, size, mode, state, error, tag];
      if (!this.#run("INSERT OR IGNORE INTO files VALUES (?, ?, ?, ?, ?, ?, ?, ?, '', ?, 0)", ...row)) continue;
      at++;
      task.fileCount++;
      task.totalSize += size;
      if (as !== "skipped") continue;
      task.completeFileCount++;
      task.skipCount++;
    }
  }

  files(task: Task, from: number, limit: number): TaskFile[] {
    return this.#rows("SELECT * FROM files WHERE task = ? ORDER BY at LIMIT ? OFFSET ?", task.no, limit, from);
  }

  /** The same with the missing ones first. */
  filesByNeed(task: Task, from: number, limit: number): TaskFile[] {
    const found: TaskFile[] = [];
    let before = from;
    for (const group of MISSING_FIRST) {
      const sql = `SELECT * FROM files WHERE task = ? AND ${group} ORDER BY at LIMIT ? OFFSET ?`;
      const rows = this.#rows<TaskFile>(sql, task.no, limit - found.length, before);
      found.push(...rows);
      if (found.length >= limit) break;
      before = rows.length ? 0 : Math.max(0, before - this.#count(task, group));
    }
    return found;
  }

  waiting(task: Task, after: number, limit: number): TaskFile[] {
    const sql = "SELECT * FROM files WHERE task = ? AND state = 0 AND at > ? ORDER BY at LIMIT ?";
    return this.#rows(sql, task.no, after, limit);
  }

  /** What has become of the task's files. Only those that have failed are counted one by one. */
  account(task: Task): TransferAccount {
    const { fileCount, completeFileCount, skipCount, expanding, links } = task;
    const unread = this.#count(task, "state = 4");
    const closedFolders = unread && this.#count(task, `state = 4 AND tag = '${FOLDER}'`);
    const failed = this.#count(task, "state = 2") + unread - closedFolders;
    const wanted = fileCount - closedFolders;
    return {
      wanted,
      arrived: completeFileCount - skipCount,
      present: skipCount,
      failed,
      left: wanted - completeFileCount - failed,
      closedFolders,
      isOpen: expanding,
      failures: failed + closedFolders > 0 ? this.failures(task, MOST_NAMED).map(failureOf) : [],
      links: links?.count ?? 0,
      linkNames: [...(links?.names ?? [])],
    };
  }

  /** The first that failed, and behind them those that couldn't be read. */
  failures(task: Task, limit: number): TaskFile[] {
    const first = (state: number, most: number) =>
      this.#rows<TaskFile>(
        `SELECT * FROM files WHERE task = ? AND state = ${state} ORDER BY at LIMIT ?`,
        task.no,
        most,
      );
    const failed = first(FILE_STATE.failed, limit);
    return failed.length < limit ? [...failed, ...first(FILE_STATE.unread, limit - failed.length)] : failed;
  }

  /** Files that have no place yet; some of them may have been begun. */
  *unfinished(task: Task): Generator<TaskFile> {
    const sql = "SELECT * FROM files WHERE task = ? AND at > ? AND state IN (0, 2) ORDER BY at LIMIT 1000";
    for (let last = -1; ;) {
      const files = this.#rows<TaskFile>(sql, task.no, last);
      yield* files;
      if (!files.length) return;
      last = files.at(-1)!.at;
    }
  }

  firstUnfinished(task: Task): number {
    const sql = "SELECT MIN(at) AS at FROM files WHERE task = ? AND state = 0";
    return (this.#rows(sql, task.no)[0] as { at: number | null }).at ?? task.fileCount;
  }

  saveFile(task: Task, file: TaskFile): void {
    this.#begin();
    this.#run(
      "UPDATE files SET size = ?, state = ?, error = ?, place = ?, tag = ?, sent = ? WHERE task = ? AND at = ?",
      file.size,
      file.state,
      file.error,
      file.place,
      file.tag,
      file.sent,
      task.no,
      file.at,
    );
  }

  /** Folders that the task makes on this computer. It is on the disk when this returns. */
  noteFolders(task: Task, paths: readonly string[]): void {
    this.#begin();
    const isNew = paths.filter((path) => this.#run("INSERT OR IGNORE INTO made_folders VALUES (?, ?)", task.no, path));
    if (isNew.length) this.commit();
  }

  isNoted(path: string): boolean {
    return this.#rows("SELECT 1 FROM made_folders WHERE path = ? LIMIT 1", path).length > 0;
  }

  madeFolders(task: Task): string[] {
    return this.#rows<{ path: string }>("SELECT path FROM made_folders WHERE task = ?", task.no).map(
      ({ path }) => path,
    );
  }

  /** It is made here once all files have come: a cancelled download leaves none. */
  oweFolder(task: Task, { rel, source }: EmptyFolder): void {
    this.#begin();
    this.#run("INSERT OR REPLACE INTO empty_folders VALUES (?, ?, ?)", task.no, rel, source);
  }

  owedFolders(task: Task): EmptyFolder[] {
    return this.#rows("SELECT rel, source FROM empty_folders WHERE task = ? ORDER BY rel", task.no);
  }

  forgetFolders(task: Task): void {
    this.#begin();
    for (const table of ["made_folders", "empty_folders"]) this.#run(`DELETE FROM ${table} WHERE task = ?`, task.no);
  }

  /** What failed is tried again, and what couldn't be read is looked for anew. */
  reviveFailed(task: Task): void {
    this.#begin();
    this.#run("UPDATE files SET state = 0, error = '' WHERE task = ? AND state = 2", task.no);
    const unread = this.#rows<TaskFile>("SELECT * FROM files WHERE task = ? AND state = 4 ORDER BY at", task.no);
    if (!unread.length) return;
    this.#run("DELETE FROM files WHERE task = ? AND state = 4", task.no);
    task.fileCount -= unread.length;
    task.expanding = true;
    this.keepSources(task, [...task.sources, ...unread.map(({ source, rel }) => ({ path: source, name: rel }))]);
  }

  remove(task: Task): void {
    this.forgetFolders(task);
    this.#run("DELETE FROM files WHERE task = ?", task.no);
    this.#run("DELETE FROM tasks WHERE no = ?", task.no);
    this.#saved.delete(task);
  }

  /** Everything so far outlives this process, however it ends. Fails without room on the disk; then it is tried again. */
  commit(): void {
    if (!this.#committing) return;
    clearTimeout(this.#committing);
    this.#committing = undefined;
    try {
      this.#db.exec("COMMIT");
    } catch (error) {
      this.#changeAgain();
      throw error;
    }
    this.#changes = [];
    this.#saved.clear();
  }

  /**
   * What is committed by now outlives a loss of power, too. The database could see to that with each commit, but this whole
   * process would wait for the disk. Who comes while that is busy shares the next turn.
   */
  flush(): Promise<void> {
    this.#nextFlush ??= this.#flushed = this.#flushed.then(() => this.#flushLog());
    return this.#nextFlush;
  }

  async #flushLog(): Promise<void> {
    this.#nextFlush = undefined;
    try {
      this.#log ??= openSync(this.#logPath, "r+");
      await promisify(fdatasync)(this.#log);
    } catch {
      // Rather less sure than not at all.
    }
  }

  /** The same for what has happened anyway, and only has to be known later. */
  commitIfPossible(): void {
    try {
      this.commit();
    } catch {
      // The next try comes.
    }
  }

  close(): void {
    this.commitIfPossible();
    clearTimeout(this.#committing);
    if (this.#log !== undefined) closeSync(this.#log);
    this.#db.close();
  }

  #begin(forMs = SOON_MS): void {
    if (this.#committing) return;
    this.#db.exec("BEGIN IMMEDIATE");
    this.#committing = setTimeout(() => this.commitIfPossible(), forMs);
  }

  #changeAgain(): void {
    if (this.#db.isTransaction) this.#db.exec("ROLLBACK");
    this.#begin(AGAIN_MS);
    for (const [sql, values] of this.#changes) this.#prepared(sql).run(...values);
    for (const task of this.#saved) this.#writeRecord(task);
  }

  #writeRecord(saved: Task): void {
    // They are kept beside it: there can be thousands, and this is written for each file.
    const task = { ...saved, sources: [] };
    this.#prepared("UPDATE tasks SET record = ? WHERE no = ?").run(JSON.stringify(task), task.no);
  }

  #prepared(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) this.#statements.set(sql, (statement = this.#db.prepare(sql)));
    return statement;
  }

  #count(task: Task, group: string): number {
    return (
      this.#rows(`SELECT COUNT(*) AS count FROM files WHERE task = ? AND ${group}`, task.no)[0] as { count: number }
    ).count;
  }

  #rows<Row = Record<string, unknown>>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#prepared(sql).all(...values) as Row[];
  }

  #run(sql: string, ...values: SQLInputValue[]): boolean {
    const { changes } = this.#prepared(sql).run(...values);
    this.#changes.push([sql, values]);
    return Number(changes) > 0;
  }
}

/** What the user knows the file by. */
export const pathOf = (task: Task, file: TaskFile): string => (task.kind === "upload" ? file.source : file.rel);

export const isClosedFolder = ({ state, tag }: TaskFile): boolean => state === FILE_STATE.unread && tag === FOLDER;
const failureOf = (file: TaskFile) => ({
  name: file.rel,
  error: file.error,
  ...(isClosedFolder(file) && { isFolder: true as const }),
});

export type NewFile = {
  source: string;
  rel: string;
  size: number;
  mode?: number | undefined;
  error?: string;
  /** "unread": it may be a folder, with files that nobody has found yet. */
  as?: "unread" | "closed folder" | "skipped";
};
