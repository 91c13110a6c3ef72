const CONTENT_TIMEOUT = 1500;
const PAINT = 60;

/**
 * Shows a new window once its first route has painted, so that nobody sees an empty frame; at the latest 1.5 s after
 * the window itself was ready.
 */
export class MainWindowReveal {
  readonly #show: () => void;
  #windowReady = false;
  #contentReady = false;
  #done = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(show: () => void) {
    this.#show = show;
  }

  /** The window can be shown. */
  ready(): void {
    if (this.#done || this.#windowReady) return;
    this.#windowReady = true;
    this.#schedule(this.#contentReady ? PAINT : CONTENT_TIMEOUT);
  }

  /** The first route has committed. */
  rendered(): void {
    if (this.#done || this.#contentReady) return;
    this.#contentReady = true;
    if (this.#windowReady) this.#schedule(PAINT);
  }

  dispose(): void {
    this.#done = true;
    clearTimeout(this.#timer);
  }

  #schedule(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (this.#done) return;
      this.#done = true;
      this.#show();
    }, delay);
  }
}
