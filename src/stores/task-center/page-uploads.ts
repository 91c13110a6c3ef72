import { isPartly, MOST_NAMED, type TransferAccount } from "#shared/transfer/account.ts";
import type { TaskCenterSubtask } from "#shared/transfer/task-center.ts";
import type { LostUpload } from "./lost-uploads.ts";
import { type CenterTask, hasEnded } from "./records.ts";

type PageUpload = {
  deviceSn: string;
  targetPath: string;
  files: readonly File[];
  cancel: () => void;
  /** Begins anew with those that didn't get there. */
  again: (files: readonly File[]) => void;
};

/** The page that had the files was loaded anew. */
export const PAGE_RELOADED = "PAGE_RELOADED";

/** Tells how one of the files stands. */
export type TellFile = (at: number, change: Pick<TaskCenterSubtask, "status"> & Partial<TaskCenterSubtask>) => void;

const LAST_PERCENT = 99;
const isOver = ({ status }: TaskCenterSubtask) => hasEnded({ status });
const movedOf = ({ size = 0, progress }: TaskCenterSubtask) => (size * progress) / 100;

const nothingYet = (wanted: number): TransferAccount => ({
  wanted,
  arrived: 0,
  present: 0,
  failed: 0,
  left: wanted,
  closedFolders: 0,
  isOpen: false,
  failures: [],
  links: 0,
  linkNames: [],
});

/** The account once this file has ended. A cancelled one is still to come, should anybody want it. */
function withEnd(
  account: TransferAccount,
  { status, name, errorCode: error = "" }: TaskCenterSubtask,
): TransferAccount {
  const { arrived, failed, left, failures } = account;
  if (status === "completed") return { ...account, left: left - 1, arrived: arrived + 1 };
  if (status !== "failed") return account;
  const named = failures.length < MOST_NAMED ? [...failures, { name, error }] : failures;
  return { ...account, left: left - 1, failed: failed + 1, failures: named };
}

function endOf(account: TransferAccount): CenterTask["status"] {
  if (account.left > 0) return "cancelled";
  if (account.failed === 0) return "completed";
  return isPartly(account) ? "partial_failed" : "failed";
}

function taskOf(
  id: string,
  { deviceSn, targetPath }: Pick<PageUpload, "deviceSn" | "targetPath">,
  files: readonly Pick<File, "name" | "size">[],
): CenterTask {
  const createdAt = Date.now();
  return {
    id,
    type: "upload",
    title: files[0]?.name ?? "",
    ...(files.length > 1 && { chosenCount: files.length }),
    deviceSn,
    targetPath,
    conflictPolicy: "keep_both",
    status: "running",
    progress: 0,
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
    transferredBytes: 0,
    createdAt,
    updatedAt: createdAt,
    children: files.map(({ name, size }, at) => ({
      id: `${id}-${at}`,
      name,
      path: name,
      size,
      progress: 0,
      status: "queued",
    })),
    childrenTotal: files.length,
    childrenTruncated: false,
    account: nothingYet(files.length),
    ofPage: true,
  };
}

/** Uploads that the page carries itself, as in a plain browser. They stand in the list like those of a host. */
export class PageUploads {
  readonly #uploads = new Map<string, PageUpload & { missing: () => string[] }>();
  readonly #show: (task: CenterTask) => void;
  readonly #keep: (lost: readonly LostUpload[]) => void;
  #last = 0;

  constructor(show: (task: CenterTask) => void, keep: (lost: readonly LostUpload[]) => void = () => {}) {
    this.#show = show;
    this.#keep = keep;
  }

  has(id: string): boolean {
    return this.#uploads.has(id);
  }

  begin(upload: PageUpload): TellFile {
    const id = `page-${++this.#last}`;
    let task = taskOf(id, upload, upload.files);
    let account = nothingYet(upload.files.length);
    let open = upload.files.length;
    const isMissing = ({ status }: TaskCenterSubtask) => status !== "completed" && status !== "cancelled";
    const missing = () => task.children.filter(isMissing).map(({ name }) => name);
    this.#uploads.set(id, { ...upload, missing });
    this.#show(task);
    this.remember();
    return (at, change) => {
      const before = task.children[at];
      if (!before || !this.has(id)) return;
      const file = { ...before, ...change };
      // The last bytes are on their way; the device has yet to say that it has the file.
      if (!isOver(file)) file.progress = Math.min(file.progress, LAST_PERCENT);
      const children: TaskCenterSubtask[] = [...task.children];
      children[at] = file;
      const transferredBytes = task.transferredBytes - movedOf(before) + movedOf(file);
      if (isOver(file) && !isOver(before)) {
        account = withEnd(account, file);
        open--;
      }
      const status = open > 0 ? "running" : endOf(account);
      const { errorCode = task.errorCode } = file;
      const updatedAt = Date.now();
      const share = task.totalBytes > 0 ? Math.round((transferredBytes * 100) / task.totalBytes) : 0;
      task = {
        ...task,
        children,
        account,
        transferredBytes,
        status,
        updatedAt,
        progress: status === "running" ? Math.min(share, LAST_PERCENT) : share,
        ...(errorCode && { errorCode }),
        ...(hasEnded({ status }) && { completedAt: updatedAt }),
      };
      this.#show(task);
      if (open === 0) this.remember();
    };
  }

  /** For the next page, should this one be loaded anew. */
  remember(): void {
    const all = [...this.#uploads.values()].map(({ deviceSn, targetPath, missing }) => ({
      deviceSn,
      targetPath,
      names: missing(),
    }));
    this.#keep(all.filter(({ names }) => names.length > 0));
  }

  /** What a page before this one couldn't bring to its end: the user has to choose it again. */
  showLost(lost: readonly LostUpload[]): void {
    for (const { names, ...place } of lost) {
      const id = `page-${++this.#last}`;
      this.#uploads.set(id, { ...place, files: [], cancel: () => {}, again: () => {}, missing: () => [...names] });
      const files = names.map((name) => ({ name, size: 0 }));
      this.#show({ ...taskOf(id, place, files), status: "failed", errorCode: PAGE_RELOADED });
    }
  }

  cancel(id: string): void {
    this.#uploads.get(id)?.cancel();
  }

  again({ id, children }: CenterTask): void {
    const upload = this.#uploads.get(id);
    this.forget(id);
    upload?.again(upload.files.filter((_, at) => children[at]?.status !== "completed"));
  }

  forget(id: string): void {
    this.#uploads.delete(id);
    this.remember();
  }

  /** The account goes, and with it the way to the device. */
  end(): void {
    for (const [id, { cancel }] of this.#uploads) {
      this.forget(id);
      cancel();
    }
  }
}
