import { OutcomeMap } from "../device-api/import-plan.ts";
import type { ImportRecord } from "./import-record.ts";

/** An import's record, and what is known of it only while this process lives. */
export class LiveImport {
  readonly record: ImportRecord;
  outcomes: OutcomeMap;
  /** Why files have failed, by their place in the plan. */
  readonly failureCodes = new Map<number, string>();
  /** The right to use the device. It is never written down. */
  token: string | undefined;
  /** The user wants it to end. */
  isCancelling = false;
  /** The application works with another device, or for another account. */
  isSuspending = false;
  isContinuing = false;
  /** A start that is being prepared, and the run that moves the files. They never fail. */
  starting: Promise<void> | undefined;
  run: Promise<void> | undefined;
  scan: AbortController | undefined;
  activeTaskId: string | null = null;
  /** Bytes of files that are on their way, by the last look at this task. */
  partial: { taskId: string; bytes: number } | undefined;
  scannedFiles: number | undefined;
  /** Its copies have been removed since it ended. */
  isReleased = false;
  /** Why a batch didn't even begin. */
  trouble: string | undefined;
  readonly #wakers = new Set<() => void>();

  constructor(record: ImportRecord) {
    this.record = record;
    this.outcomes = OutcomeMap.fromBase64(record.outcomes, record.planTotal);
  }

  /** Work on it must come to an end. */
  get isStopping(): boolean {
    return this.isCancelling || this.isSuspending;
  }

  /** Waits, but not longer than until something happens that matters to whoever waits. */
  rest(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const over = () => {
        clearTimeout(timer);
        this.#wakers.delete(over);
        resolve();
      };
      const timer = setTimeout(over, ms);
      this.#wakers.add(over);
    });
  }

  wake(): void {
    for (const wake of this.#wakers) wake();
  }
}
