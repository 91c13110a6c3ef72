import type { JsonStateFile } from "#platform/state-file.ts";
import { count, dictionary, filledText, finite, flag, optional, record, type ReadBy } from "#shared/readers.ts";
import { hasBroughtSome, hereOf, isPartly, lacksOnlyAlbum } from "#shared/transfer/account.ts";
import { isTerminal, SIDECAR_STATUS, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import type { TaskCenterTask } from "#shared/transfer/task-center.ts";

/** The signed-in session under which a transfer began. Its end is told to that session and to nobody else. */
export type NotificationScope = { ownerId: string; sessionEpoch: number };

export const sameNotificationScope = (a: NotificationScope | undefined, b: NotificationScope | undefined): boolean =>
  a !== undefined && b !== undefined && a.ownerId === b.ownerId && a.sessionEpoch === b.sessionEpoch;

export type TransferNoticeEvent = NotificationScope & {
  id: string;
  type: "upload" | "download";
  status: "completed" | "failed" | "partial_failed";
  title: string;
  /** Of several files, how many are where they belong. */
  files?: { here: number; wanted: number };
  /** All pictures are there, but not in their album. */
  lacksAlbum?: true;
  updatedAt: number;
  source: "live" | "recovery";
};

const known = record({
  ownerId: filledText(768),
  sessionEpoch: count,
  /** When the end came that was told last. */
  told: optional(finite),
  /** Another account runs it now; nobody is told how that ends. */
  isMuted: optional(flag),
});
const MOST_KNOWN = 1000;
export const noticeJournal = dictionary(known, MOST_KNOWN);
export type NoticeJournal = ReadBy<typeof noticeJournal>;

type Around = {
  journal: JsonStateFile<NoticeJournal>;
  /** Whose session it is; "unknown" until the main window has told. */
  session: () => NotificationScope | "unknown" | undefined;
  /** The task as it is shown, or nothing while it isn't settled how it ended. */
  settled: (view: SidecarTaskView) => TaskCenterTask | undefined;
  notifyTask: (event: TransferNoticeEvent) => void;
};

/** Tells each end of a transfer once, also when the sidecar or the application was started anew since. */
export class TransferNotices {
  readonly #around: Around;
  readonly #known: Map<string, NoticeJournal[string]>;
  /** Enqueues whose answer is still to come. */
  #open = 0;
  /** Small transfers can end before the answer that names them. */
  readonly #early = new Map<string, SidecarTaskView>();

  constructor(around: Around) {
    this.#around = around;
    this.#known = new Map(Object.entries(around.journal.read() ?? {}));
  }

  /** Around an enqueue; `work` answers the new task's id. */
  async beginning<T>(
    scope: NotificationScope | undefined,
    work: (named: (taskId: string) => void) => Promise<T>,
  ): Promise<T> {
    this.#open++;
    try {
      return await work((taskId) => {
        if (scope) this.#know(taskId, { ownerId: scope.ownerId, sessionEpoch: scope.sessionEpoch });
        const early = this.#early.get(taskId);
        this.#early.delete(taskId);
        if (early) this.see(early, "live");
      });
    } finally {
      if (--this.#open === 0) this.#early.clear();
    }
  }

  /** The user goes on with a task. How it ended before isn't told any more. */
  runs(taskId: string, scope: NotificationScope | undefined, endedAt: number): void {
    const before = this.#known.get(taskId);
    if (!before) return;
    const told = Math.max(before.told ?? 0, endedAt);
    const { ownerId, sessionEpoch } = scope ?? before;
    const isOwn = scope?.ownerId === before.ownerId;
    this.#know(taskId, isOwn ? { ownerId, sessionEpoch, told } : { ...before, told, isMuted: true });
  }

  /** Whether the account that is signed in runs the task. */
  isOwn(taskId: string): boolean {
    const begun = this.#known.get(taskId);
    const session = this.#around.session();
    return typeof session === "object" && begun !== undefined && !begun.isMuted && begun.ownerId === session.ownerId;
  }

  see(view: SidecarTaskView, source: TransferNoticeEvent["source"]): void {
    const { id, status, finishedAt } = view;
    if (!isTerminal(status) || status === SIDECAR_STATUS.Cancel) return;
    const begun = this.#known.get(id);
    if (!begun) {
      if (this.#open > 0) this.#early.set(id, view);
      return;
    }
    const session = this.#around.session();
    if ((begun.told ?? 0) >= finishedAt || session === "unknown") return;
    const task = this.#around.settled(view);
    if (!task) return;
    if (!begun.isMuted && sameNotificationScope(session, begun)) {
      const { type, updatedAt, chosenCount = 1 } = task;
      // Several things together have no name.
      const title = chosenCount > 1 ? "" : task.title;
      const { ownerId, sessionEpoch } = begun;
      const { account } = task;
      const hasFailed = task.status === "failed" || task.status === "partial_failed";
      const files = hasFailed && isPartly(account) && { files: { here: hereOf(account), wanted: account.wanted } };
      const outcome = hasFailed ? (hasBroughtSome(account) ? "partial_failed" : "failed") : "completed";
      const lacksAlbum = lacksOnlyAlbum(task) && { lacksAlbum: true as const };
      const told = { id, type, status: outcome, title, updatedAt, ownerId, sessionEpoch, source } as const;
      // Handed over first: it keeps what it got, and takes nothing twice.
      this.#around.notifyTask({ ...told, ...files, ...lacksAlbum });
    }
    this.#know(id, { ...begun, told: finishedAt });
  }

  forget(taskIds: readonly string[]): void {
    const gone = taskIds.filter((id) => this.#known.delete(id));
    if (gone.length) this.#write();
  }

  #know(taskId: string, entry: NoticeJournal[string]): void {
    // The newest stand last.
    this.#known.delete(taskId);
    this.#known.set(taskId, entry);
    for (const [oldest] of this.#known) {
      if (this.#known.size <= MOST_KNOWN) break;
      this.#known.delete(oldest);
    }
    this.#write();
  }

  #write(): void {
    try {
      this.#around.journal.write(Object.fromEntries(this.#known));
    } catch {
      // A full disk. It is still known in this run, and the next change writes everything.
    }
  }
}
