import type { JsonStateFile } from "#platform/state-file.ts";
import type { DesktopSystemNotification } from "#shared/notifications/notice.ts";
import { formatTransferNotice, type TransferNoticeCopy } from "#shared/notifications/transfer-copy.ts";
import {
  constant,
  count,
  filledText,
  finite,
  list,
  oneOf,
  optional,
  type ReadBy,
  record,
  text,
} from "#shared/readers.ts";
import { sameNotificationScope, type TransferNoticeEvent } from "../transfer-tasks/transfer-notices.ts";
import type { Delivery } from "./delivery.ts";

const MOST_WAITING = 200;
const AT_ONCE = 4;
const BETWEEN_MS = 250;
const RETRY_MS = [1000, 5000, 30_000];
/** What ended so long ago isn't news any more. */
const STALE_MS = 24 * 3_600_000;

const event = record({
  id: filledText(512),
  type: oneOf("upload", "download"),
  status: oneOf("completed", "failed", "partial_failed"),
  title: text(),
  files: optional(record({ here: count, wanted: count })),
  lacksAlbum: optional(constant(true)),
  updatedAt: finite,
  ownerId: filledText(768),
  sessionEpoch: count,
  source: oneOf("live", "recovery"),
});
export const waitingNotices = list(event, MOST_WAITING);
export type WaitingNotices = ReadBy<typeof waitingNotices>;

type Around = {
  file: JsonStateFile<WaitingNotices>;
  /** Whose session it is; "unknown" until it is known, and what the user wishes to hear. */
  session: () => { ownerId: string; sessionEpoch: number } | "unknown" | undefined;
  copy: () => TransferNoticeCopy;
  deliver: (notice: DesktopSystemNotification) => Promise<Delivery>;
};

type Waiting = { event: TransferNoticeEvent; attempts: number; dueAt: number };

const eventIdOf = ({ id, type, status, updatedAt }: TransferNoticeEvent): string =>
  `transfer:${id}:${type}:${status}:${updatedAt}`.replace(/[^\w.:@-]/g, "-").slice(0, 640);

/**
 * The ends of transfers that are still to be told. They wait in a file until the system has shown them, so that neither
 * the end of the application nor a start without a signed-in user loses one.
 */
export class TransferNoticeQueue {
  readonly #around: Around;
  readonly #waiting = new Map<string, Waiting>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isAtWork = false;

  constructor(around: Around) {
    this.#around = around;
    for (const one of around.file.read() ?? [])
      this.#waiting.set(eventIdOf(one), { event: { ...one, source: "recovery" }, attempts: 0, dueAt: 0 });
  }

  add(event: TransferNoticeEvent): void {
    const id = eventIdOf(event);
    if (this.#waiting.has(id) || this.#waiting.size >= MOST_WAITING || Date.now() - event.updatedAt > STALE_MS) return;
    this.#waiting.set(id, { event, attempts: 0, dueAt: Date.now() });
    this.#write();
    this.#wake(0);
  }

  /** To be called when something has changed that notices wait for. */
  flush(): void {
    this.#wake(0);
  }

  /** The tasks have gone from the task center. */
  forget(taskIds: readonly string[]): void {
    const gone = [...this.#waiting].filter(([, { event }]) => taskIds.includes(event.id));
    for (const [id] of gone) this.#waiting.delete(id);
    if (gone.length > 0) this.#write();
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isAtWork = true;
  }

  #wake(delay: number): void {
    if (this.#isAtWork) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#work(), delay);
    this.#timer.unref();
  }

  async #work(): Promise<void> {
    const session = this.#around.session();
    if (session === "unknown" || this.#waiting.size === 0) return;
    this.#isAtWork = true;
    const now = Date.now();
    const before = [...this.#waiting.keys()];
    for (const [id, { event }] of this.#waiting)
      // What belongs to another session is never told, also not later.
      if (!sameNotificationScope(session, event) || now - event.updatedAt > STALE_MS) this.#waiting.delete(id);
    const due = [...this.#waiting].filter(([, { dueAt }]) => dueAt <= now);
    const isLive = ([, { event }]: (typeof due)[0]) => Number(event.source === "live");
    const next = due.toSorted((one, other) => isLive(other) - isLive(one)).slice(0, AT_ONCE);
    await Promise.all(next.map(([id, waiting]) => this.#tell(id, waiting)));
    if (before.some((id) => !this.#waiting.has(id))) this.#write();
    this.#isAtWork = false;
    const soonest = Math.min(...[...this.#waiting.values()].map(({ dueAt }) => dueAt));
    if (Number.isFinite(soonest)) this.#wake(Math.max(BETWEEN_MS, soonest - Date.now()));
  }

  async #tell(id: string, waiting: Waiting): Promise<void> {
    const { event } = waiting;
    const hasFailed = event.status !== "completed";
    const kind = `transfer.${event.type}.${hasFailed ? "failed" : "completed"}`;
    const outcome = await this.#around.deliver({
      eventId: id,
      category: "system",
      kind,
      severity: hasFailed ? "warning" : "result",
      ...formatTransferNotice(event, this.#around.copy()),
      target: { type: "task-center", tab: event.type, taskId: event.id },
      preference: { category: "system", channel: "push", kind },
    });
    const delay = outcome === "retry" ? RETRY_MS[waiting.attempts++] : undefined;
    if (delay === undefined) this.#waiting.delete(id);
    else waiting.dueAt = Date.now() + delay;
  }

  #write(): void {
    try {
      this.#around.file.write([...this.#waiting.values()].map(({ event }) => event));
    } catch {
      // A full disk. What waits is still known in this run.
    }
  }
}
