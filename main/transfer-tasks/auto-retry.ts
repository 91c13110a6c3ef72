import type { AutoRetryNote, TaskCenterSubtask, TaskCenterTask } from "#shared/transfer/task-center.ts";

/** What a retry needs to know of a task beyond what everybody sees. */
export type RetryFacts = {
  /** An ordinary transfer of the account that is signed in. */
  isEligible: boolean;
  hasFailed: boolean;
  /** It rests, and the user hasn't asked for that. */
  isInterrupted: boolean;
  completedFiles: number;
};
export type RetryOp = "retry" | "resume";
/** How one attempt went: whether it reached the sidecar, and if not, whether a later one may. */
export type RetryOutcome = "started" | "no_connection" | "not_ready" | "permanent";

type Entry = {
  op: RetryOp;
  /** Without any progress. */
  attempts: number;
  totalAttempts: number;
  phase: "backoff" | "dispatching" | "running" | "waiting_connection";
  nextRetryAt: number | undefined;
  timer: unknown;
  /** The time of the report that it acted on last. */
  version: number;
  /** The fewest bytes that were there in this run: more than in earlier ones is progress. */
  lowWater: number | undefined;
  confirmedBytes: number | undefined;
  completedFiles: number;
  connectionDeadline: number | undefined;
  lastDispatchAt: number;
  dispatchSeq: number;
};

type Around = {
  now: () => number;
  setTimer: (callback: () => void, ms: number) => unknown;
  clearTimer: (timer: unknown) => void;
  /** The task is shown otherwise from now on. */
  onChange: (taskId: string) => void;
  /** It isn't tried any more. */
  onGivenUp: (taskId: string) => void;
  dispatch: (taskId: string, op: RetryOp) => Promise<RetryOutcome>;
  lookup: (taskId: string) => { task: TaskCenterTask; facts: RetryFacts } | undefined;
};

export const MOST_ATTEMPTS = 15;
const MOST_IN_ALL = 150;
const CONNECTION_EVENT_GAP_MS = 1000;
const BACKOFF_MS = [2000, 4000, 8000, 15_000, 30_000, 60_000];
const START_WATCHDOG_MS = 30_000;
const CONNECTION_WAIT_MS = 30 * 60_000;
const MOST_REMEMBERED = 10_000;

const TRANSIENT = /^(NETWORK_ERROR|UNAUTHORIZED|NO_SESSION|HTTP_(408|429|5\d\d))$/;
const delayOf = (attempts: number): number => BACKOFF_MS[attempts] ?? 60_000;

const NO_SESSION = /context is required|no device session/i;
const MALFORMED = /invalid native request|TASK_ROUTE_MISMATCH/;
/** What carried the request keeps the code of a lost connection, or only names it in its message. */
const LOST = /\b(NETWORK_ERROR|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|EPIPE)\b/;
const NOT_READY =
  /No verified device route|timed? ?out|HTTP 5\d\d|TASK_ROUTE_UNAVAILABLE|socket hang up|SIDECAR_RUN_UNCERTAIN|sidecar (exited|connection|call)|native task context changed/i;

/** Whether a later attempt can help after this error of one that didn't start. */
export function classifyTransferRetryError(error: unknown): Exclude<RetryOutcome, "started"> {
  const {
    message,
    name = "",
    code = "",
  }: { message: string; name?: string; code?: string } = error instanceof Error ? error : { message: String(error) };
  if (NO_SESSION.test(message)) return "no_connection";
  if (MALFORMED.test(message)) return "permanent";
  const isPassing =
    ["AbortError", "TimeoutError"].includes(name) || LOST.test(`${code} ${message}`) || NOT_READY.test(message);
  return isPassing ? "not_ready" : "permanent";
}

/** A set that forgets its oldest. */
class Remembered extends Set<string> {
  override add(id: string): this {
    for (const oldest of this) {
      if (this.size < MOST_REMEMBERED) break;
      this.delete(oldest);
    }
    return super.add(id);
  }
}

/**
 * Brings transfers to their end without the user: what failed for a passing reason, or was interrupted, waits and goes
 * on. It never moves bytes itself; each attempt asks for a session of the device first.
 */
export class TransferAutoRetryController {
  readonly #around: Around;
  readonly #entries = new Map<string, Entry>();
  /** Only what has run in this run of the host is taken up when it fails: older failures are known to the user. */
  readonly #seenActive = new Remembered();
  readonly #stopped = new Remembered();
  readonly #exhausted = new Remembered();
  #lastSeq = 0;

  constructor(around: Around) {
    this.#around = around;
  }

  observe(task: TaskCenterTask, facts: RetryFacts): void {
    const { id, status } = task;
    const entry = this.#entries.get(id);
    if (status === "queued" || status === "running") {
      if (!facts.isEligible) return;
      this.#seenActive.add(id);
      this.#stopped.delete(id);
      this.#exhausted.delete(id);
      if (!entry) return;
      const wasRunning = entry.phase === "running";
      this.#clear(entry);
      Object.assign(entry, { phase: "running", nextRetryAt: undefined, connectionDeadline: undefined });
      entry.lowWater = Math.min(entry.lowWater ?? Infinity, task.transferredBytes);
      if (!wasRunning) this.#around.onChange(id);
    } else if (status === "failed" && facts.hasFailed) this.#failed(task, facts, entry);
    else if (status === "paused") this.#paused(task, facts, entry);
    else {
      this.#drop(id);
      if (status !== "failed") for (const set of [this.#seenActive, this.#stopped, this.#exhausted]) set.delete(id);
    }
  }

  /** The user's own attempt begins. Answers what its end is told with. */
  manualBegin(taskId: string, op: RetryOp): number {
    this.#drop(taskId);
    this.#seenActive.add(taskId);
    this.#stopped.delete(taskId);
    this.#exhausted.delete(taskId);
    const entry = this.#newEntry(taskId, op, this.#around.lookup(taskId)?.task.updatedAt ?? 0);
    Object.assign(entry, { phase: "dispatching", lastDispatchAt: this.#around.now(), dispatchSeq: ++this.#lastSeq });
    return entry.dispatchSeq;
  }

  /** True when the task runs or waits, so that there is nothing to tell the user. */
  manualSettled(taskId: string, token: number, outcome: RetryOutcome): boolean {
    if (outcome !== "permanent") {
      this.#settled(taskId, token, outcome);
      return true;
    }
    if (this.#entries.get(taskId)?.dispatchSeq === token) this.#drop(taskId);
    this.#stopped.add(taskId);
    return false;
  }

  /** The device can be reached again. */
  onConnectionEvent(): void {
    const now = this.#around.now();
    for (const [id, entry] of this.#entries) {
      // One that waits for just this has nothing else to wake it.
      const isDue = entry.phase === "backoff" && now - entry.lastDispatchAt >= CONNECTION_EVENT_GAP_MS;
      if (isDue || entry.phase === "waiting_connection") this.#dispatch(id, entry);
    }
    for (const id of this.#exhausted) {
      this.#exhausted.delete(id);
      const found = this.#around.lookup(id);
      if (!found || !this.#isRetryable(found.task, found.facts)) continue;
      const op = found.facts.isInterrupted ? "resume" : "retry";
      this.#dispatch(id, this.#newEntry(id, op, found.task.updatedAt));
    }
  }

  suppressesFailureNotice(task: TaskCenterTask, facts: RetryFacts): boolean {
    const { id } = task;
    if (!this.#isRetryable(task, facts) || this.#stopped.has(id) || this.#exhausted.has(id)) return false;
    const entry = this.#entries.get(id);
    return entry ? entry.attempts < MOST_ATTEMPTS || entry.version === task.updatedAt : this.#seenActive.has(id);
  }

  /** The task as it is shown: one that waits hasn't failed. */
  present(task: TaskCenterTask, facts: RetryFacts): TaskCenterTask {
    if (!["failed", "paused"].includes(task.status)) return task;
    const entry = this.#entries.get(task.id);
    const isHeld = entry && (facts.hasFailed || entry.op === "resume");
    const note = isHeld ? noteOf(entry) : undefined;
    if (!note) return task;
    const { errorCode: _, errorMessage: _message, errorPath: _path, completedAt: _end, ...waiting } = task;
    const children = task.children.map((child) => this.#presentChild(child));
    return { ...waiting, status: "queued", children, autoRetry: note };
  }

  presentChildren(taskId: string, items: TaskCenterSubtask[]): TaskCenterSubtask[] {
    return this.isWaiting(taskId) ? items.map((child) => this.#presentChild(child)) : items;
  }

  isWaiting(taskId: string): boolean {
    return this.#entries.has(taskId) && this.#entries.get(taskId)?.phase !== "running";
  }

  /** The user wants it to rest, or to end. */
  stop(taskId: string): void {
    this.#stopped.add(taskId);
    this.#exhausted.delete(taskId);
    if (this.#drop(taskId)) this.#around.onChange(taskId);
  }

  dispose(): void {
    for (const id of this.#entries.keys()) this.#drop(id);
  }

  #presentChild(child: TaskCenterSubtask): TaskCenterSubtask {
    if (child.status !== "failed" && child.status !== "paused") return child;
    const { errorCode: _, errorMessage: _message, ...waiting } = child;
    return { ...waiting, status: "queued" };
  }

  #failed(task: TaskCenterTask, facts: RetryFacts, entry: Entry | undefined): void {
    const { id, updatedAt } = task;
    if (!this.#isRetryable(task, facts)) return void this.#drop(id);
    if (this.#stopped.has(id) || entry?.version === updatedAt) return;
    if (entry) {
      if (confirmProgress(entry, facts)) entry.attempts = 0;
      Object.assign(entry, { op: "retry", version: updatedAt });
      this.#schedule(id, entry);
    } else if (!this.#exhausted.has(id) && this.#seenActive.has(id))
      this.#schedule(id, this.#newEntry(id, "retry", updatedAt, facts.completedFiles));
  }

  /** A page that was reloaded, a lost connection or a crash has interrupted it. */
  #paused({ id, updatedAt }: TaskCenterTask, facts: RetryFacts, entry: Entry | undefined): void {
    const isOver = !facts.isInterrupted || !facts.isEligible || this.#stopped.has(id) || this.#exhausted.has(id);
    if (isOver) {
      // The user's own resume may wait for the device; the task rests until then.
      const isAwaited = entry?.op === "resume" && (entry.phase !== "running" || entry.version === updatedAt);
      if (!isAwaited) this.#drop(id);
      return;
    }
    if (entry && (entry.phase !== "running" || entry.version === updatedAt)) return;
    if (entry && confirmProgress(entry, facts)) entry.attempts = 0;
    const next = entry ?? this.#newEntry(id, "resume", updatedAt, facts.completedFiles);
    Object.assign(next, { op: "resume", version: updatedAt });
    this.#schedule(id, next);
  }

  #isRetryable({ errorCode = "" }: TaskCenterTask, facts: RetryFacts): boolean {
    return facts.isEligible && (facts.isInterrupted || (facts.hasFailed && TRANSIENT.test(errorCode)));
  }

  #newEntry(id: string, op: RetryOp, version: number, completedFiles = 0): Entry {
    const entry: Entry = {
      op,
      attempts: 0,
      totalAttempts: 0,
      phase: "backoff",
      nextRetryAt: undefined,
      timer: undefined,
      version,
      lowWater: undefined,
      confirmedBytes: undefined,
      completedFiles,
      connectionDeadline: undefined,
      lastDispatchAt: 0,
      dispatchSeq: 0,
    };
    this.#entries.set(id, entry);
    return entry;
  }

  #schedule(id: string, entry: Entry): void {
    this.#clear(entry);
    if (entry.attempts >= MOST_ATTEMPTS || entry.totalAttempts >= MOST_IN_ALL) return this.#giveUp(id, this.#exhausted);
    const delay = delayOf(entry.attempts);
    const nextRetryAt = this.#around.now() + delay;
    Object.assign(entry, { phase: "backoff", connectionDeadline: undefined, nextRetryAt });
    this.#wait(id, entry, "backoff", delay, () => this.#dispatch(id, entry));
    this.#around.onChange(id);
  }

  #dispatch(id: string, entry: Entry): void {
    this.#clear(entry);
    entry.attempts++;
    entry.totalAttempts++;
    const seq = ++this.#lastSeq;
    Object.assign(entry, { phase: "dispatching", nextRetryAt: undefined, lowWater: undefined, dispatchSeq: seq });
    entry.lastDispatchAt = this.#around.now();
    this.#around.onChange(id);
    void this.#around.dispatch(id, entry.op).then(
      (outcome) => this.#settled(id, seq, outcome),
      () => this.#settled(id, seq, "not_ready"),
    );
  }

  /** An outcome that something newer has overtaken is nobody's business any more. */
  #settled(id: string, seq: number, outcome: RetryOutcome): void {
    const entry = this.#entries.get(id);
    if (!entry || entry.dispatchSeq !== seq || entry.phase !== "dispatching") return;
    if (outcome === "started") {
      entry.phase = "running";
      this.#wait(id, entry, "running", START_WATCHDOG_MS, () => {
        if (entry.lowWater === undefined) this.#schedule(id, entry);
      });
    } else if (outcome === "not_ready") this.#schedule(id, entry);
    else if (outcome === "permanent") this.#giveUp(id, this.#stopped);
    else {
      // Nothing was tried, so nothing was used up. However often that happens, the wait has one end.
      entry.attempts = Math.max(0, entry.attempts - 1);
      entry.totalAttempts = Math.max(0, entry.totalAttempts - 1);
      const now = this.#around.now();
      entry.connectionDeadline ??= now + CONNECTION_WAIT_MS;
      Object.assign(entry, { phase: "waiting_connection", nextRetryAt: undefined });
      const left = Math.max(0, entry.connectionDeadline - now);
      this.#wait(id, entry, "waiting_connection", left, () => this.#giveUp(id, this.#exhausted));
      this.#around.onChange(id);
    }
  }

  #giveUp(id: string, into: Set<string>): void {
    this.#drop(id);
    into.add(id);
    this.#around.onChange(id);
    this.#around.onGivenUp(id);
  }

  #wait(id: string, entry: Entry, phase: Entry["phase"], ms: number, then: () => void): void {
    this.#clear(entry);
    entry.timer = this.#around.setTimer(() => {
      if (this.#entries.get(id) === entry && entry.phase === phase) then();
    }, ms);
  }

  #clear(entry: Entry): void {
    if (entry.timer !== undefined) this.#around.clearTimer(entry.timer);
    entry.timer = undefined;
  }

  #drop(id: string): boolean {
    const entry = this.#entries.get(id);
    if (entry) this.#clear(entry);
    return this.#entries.delete(id);
  }
}

/** Another file is done, or a run began further on than all before it. */
function confirmProgress(entry: Entry, { completedFiles }: RetryFacts): boolean {
  let hasMoved = completedFiles > entry.completedFiles;
  entry.completedFiles = Math.max(entry.completedFiles, completedFiles);
  const { lowWater, confirmedBytes } = entry;
  if (lowWater === undefined || lowWater === Infinity) return hasMoved;
  hasMoved ||= confirmedBytes !== undefined && lowWater > confirmedBytes;
  entry.confirmedBytes = Math.max(confirmedBytes ?? 0, lowWater);
  return hasMoved;
}

function noteOf({ phase, attempts, nextRetryAt }: Entry): AutoRetryNote | undefined {
  if (phase === "running") return { state: "retrying", attempt: Math.max(1, attempts), maxAttempts: MOST_ATTEMPTS };
  const attempt = Math.min(MOST_ATTEMPTS, attempts + 1);
  if (phase === "dispatching") return { state: "retrying", attempt: Math.max(1, attempts), maxAttempts: MOST_ATTEMPTS };
  if (phase === "waiting_connection") return { state: phase, attempt, maxAttempts: MOST_ATTEMPTS };
  return { state: "backoff", attempt, maxAttempts: MOST_ATTEMPTS, ...(nextRetryAt !== undefined && { nextRetryAt }) };
}
