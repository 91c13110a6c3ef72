import { onReturn } from "#src/services/page/on-return.ts";

type Watched = {
  /** A failure changes nothing: the next look may have more luck. */
  look: () => Promise<void>;
  /** Milliseconds until the next look; undefined while nothing is waited for. */
  next: () => number | undefined;
  onBack?: () => void;
};

/**
 * Looks after something that goes on without this page. Nobody looks while the page can't be seen; whoever comes back to it
 * finds out at once what has happened, in whatever step it was left.
 */
export class Watch {
  readonly #watched: Watched;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isLooking = false;
  #unhear: (() => void) | undefined;

  constructor(watched: Watched) {
    this.#watched = watched;
  }

  begin(): void {
    this.#unhear ??= onReturn(this.#onReturn);
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#unhear?.();
    this.#unhear = undefined;
  }

  readonly #onReturn = (): void => {
    clearTimeout(this.#timer);
    if (document.hidden) return;
    this.#watched.onBack?.();
    if (this.#watched.next() !== undefined) void this.now();
  };

  /** Something has changed, and with it perhaps when to look next. */
  plan(): void {
    clearTimeout(this.#timer);
    const ms = this.#unhear && !document.hidden ? this.#watched.next() : undefined;
    if (ms !== undefined) this.#timer = setTimeout(() => void this.now(), ms);
  }

  async now(): Promise<void> {
    if (this.#isLooking) return;
    clearTimeout(this.#timer);
    this.#isLooking = true;
    await this.#watched.look().catch(() => {});
    this.#isLooking = false;
    this.plan();
  }
}
