import type { Log } from "#platform/shell.ts";

const EVERY = 4 * 60 * 60_000;
/** Coming back to the application looks again, but not each time. */
const FOREGROUND_SPACING = 30 * 60_000;
const WINDOWS_FOREGROUND_SPACING = 30_000;

type Options = {
  isEnabled: () => boolean;
  checks: readonly (() => Promise<unknown>)[];
  log: Log;
  now?: () => number;
};

/** Decides when to look for updates. One look runs at a time; who asks meanwhile isn't queued. */
export class UpdateSchedule {
  readonly #options: Options;
  #timer: ReturnType<typeof setInterval> | undefined;
  #isRunning = false;
  #startedAt: number | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  start(): void {
    if (this.#timer || !this.#options.isEnabled()) return;
    void this.checkNow("startup");
    this.#timer = setInterval(() => void this.checkNow("interval"), EVERY).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  checkOnForeground = (reason: string): Promise<void> => this.#checkAfter(FOREGROUND_SPACING, reason);
  checkOnWindowsForeground = (reason: string): Promise<void> => this.#checkAfter(WINDOWS_FOREGROUND_SPACING, reason);

  async checkNow(reason: string): Promise<void> {
    const { isEnabled, checks, log } = this.#options;
    if (this.#isRunning || !isEnabled()) return;
    this.#isRunning = true;
    this.#startedAt = this.#now();
    const outcomes = await Promise.allSettled(checks.map(async (check) => check()));
    for (const outcome of outcomes) {
      if (outcome.status === "rejected") log("error", `[update-check] ${reason} failed`, outcome.reason);
    }
    this.#isRunning = false;
  }

  async #checkAfter(spacing: number, reason: string): Promise<void> {
    if (this.#startedAt === undefined || this.#now() - this.#startedAt >= spacing) await this.checkNow(reason);
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }
}
