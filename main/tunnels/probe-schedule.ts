/** Looks after one path at intervals. What began on an earlier path counts for nothing. */
export class ProbeSchedule {
  #intervalMs: number;
  readonly #round: (signal: AbortSignal) => Promise<void>;
  #timer: NodeJS.Timeout | undefined;
  #current: Promise<void> | undefined;
  #path = new AbortController();

  constructor(intervalMs: number, round: (signal: AbortSignal) => Promise<void>) {
    this.#intervalMs = intervalMs;
    this.#round = round;
  }

  get signal(): AbortSignal {
    return this.#path.signal;
  }

  get active(): boolean {
    return this.#timer !== undefined;
  }

  /** The next round may start at once. */
  invalidate(): void {
    this.#path.abort(new Error("The path has changed"));
    this.#path = new AbortController();
    this.#current = undefined;
  }

  resume(): void {
    this.#timer ??= setInterval(() => void this.runNow(), this.#intervalMs).unref();
  }

  /** A round under way goes on to its end. */
  pause(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  setIntervalMs(ms: number): void {
    if (ms === this.#intervalMs) return;
    this.#intervalMs = ms;
    if (!this.active) return;
    this.pause();
    this.resume();
  }

  /** Joins a round that is under way. */
  runNow(): Promise<void> {
    if (this.#current) return this.#current;
    const { signal } = this.#path;
    const round = this.#round(signal).finally(() => {
      if (!signal.aborted) this.#current = undefined;
    });
    this.#current = round;
    return round;
  }
}
