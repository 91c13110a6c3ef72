import type { ShellWindow } from "#platform/shell.ts";

/** A page that hasn't answered by the next question stands still. */
const EVERY_MS = 5000;

type OnStandstill = (window: ShellWindow, stack: string) => void;

/** Notices pages that don't answer any more, and looks where they stand. */
export class PagePulse {
  /** Which windows haven't answered yet, and whether that was told. */
  readonly #waiting = new Map<ShellWindow, { isTold: boolean }>();
  readonly #ask: (window: ShellWindow) => void;
  readonly #onStandstill: OnStandstill;
  #timer: NodeJS.Timeout | undefined;
  #last = 0;

  constructor(ask: (window: ShellWindow) => void, onStandstill: OnStandstill) {
    this.#ask = ask;
    this.#onStandstill = onStandstill;
  }

  follow(windows: () => Iterable<ShellWindow>): void {
    this.stop();
    this.#last = performance.now();
    this.#timer = setInterval(() => this.#beat(windows()), EVERY_MS).unref();
  }

  answered(window: ShellWindow): void {
    this.#waiting.delete(window);
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#waiting.clear();
  }

  #beat(windows: Iterable<ShellWindow>): void {
    const now = performance.now();
    // The computer has slept, or the host itself stood still: nobody could answer.
    if (now - this.#last > 2 * EVERY_MS) this.#waiting.clear();
    this.#last = now;
    const open = new Set(windows);
    for (const window of this.#waiting.keys()) if (!open.has(window)) this.#waiting.delete(window);
    for (const window of open) {
      const pulse = this.#waiting.get(window);
      if (!pulse) {
        this.#waiting.set(window, { isTold: false });
        this.#ask(window);
      } else if (!pulse.isTold) {
        pulse.isTold = true;
        void window.whereItStands().then(
          (stack) => stack !== "" && this.#onStandstill(window, stack),
          () => {},
        );
      }
    }
  }
}
