import type { AutoRetryAnswer, RunContext } from "#shared/bridge/task-calls.ts";
import { classifyTransferRetryError, type RetryOp, type RetryOutcome } from "./auto-retry.ts";

type Pending = { op: RetryOp; settle: (outcome: RetryOutcome) => void; timer: NodeJS.Timeout };

const ANSWER_MS = 15_000;

/** Asks the main window for a session of a task's device, because the host itself keeps no tokens. */
export class AskedSessions {
  readonly #tell: (taskIds: string[]) => boolean;
  readonly #pending = new Map<string, Pending>();

  constructor({ tell }: { tell: (taskIds: string[]) => boolean }) {
    this.#tell = tell;
  }

  /** Settles when the attempt has started, or with the reason why it can't. */
  ask(taskId: string, op: RetryOp): Promise<RetryOutcome> {
    this.#take(taskId)?.settle("no_connection");
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.#take(taskId)?.settle("no_connection"), ANSWER_MS);
      this.#pending.set(taskId, { op, settle: resolve, timer });
      if (!this.#tell([taskId])) this.#take(taskId)?.settle("no_connection");
    });
  }

  /** The user has stopped the task, so an answer that still comes begins nothing. */
  forget(taskId: string): void {
    this.#take(taskId)?.settle("no_connection");
  }

  /** The page that was asked may have been loaded anew before it could answer. */
  askAgain(): void {
    for (const { timer } of this.#pending.values()) timer.refresh();
    if (this.#pending.size) this.#tell([...this.#pending.keys()]);
  }

  async answer(
    taskId: string,
    { context, unavailable }: AutoRetryAnswer,
    run: (op: RetryOp, context: RunContext) => Promise<void>,
  ): Promise<void> {
    const pending = this.#take(taskId);
    if (!pending) return;
    if (!context) return pending.settle(unavailable === "not_ready" ? "not_ready" : "no_connection");
    await run(pending.op, context).then(
      () => pending.settle("started"),
      (error: unknown) => pending.settle(classifyTransferRetryError(error)),
    );
  }

  #take(taskId: string): Pending | undefined {
    const pending = this.#pending.get(taskId);
    clearTimeout(pending?.timer);
    this.#pending.delete(taskId);
    return pending;
  }
}
