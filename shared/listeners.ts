/** Who wants to know of one kind of event. A listener that throws keeps nobody else from hearing of it. */
export class Listeners<Args extends unknown[] = []> {
  readonly #listeners = new Set<(...args: Args) => void>();
  readonly #log: (error: unknown) => void;

  constructor(log: (error: unknown) => void = (error) => console.error("a listener failed", error)) {
    this.#log = log;
  }

  get size(): number {
    return this.#listeners.size;
  }

  /** Each call adds a listener of its own; the result removes it. */
  readonly add = (listener: (...args: Args) => void): (() => void) => {
    const own = (...args: Args) => listener(...args);
    this.#listeners.add(own);
    return () => void this.#listeners.delete(own);
  };

  tell(...args: Args): void {
    this.tellWhile(() => true, ...args);
  }

  /** Stops as soon as what the event is about no longer stands, for a listener may have ended it. */
  tellWhile(stands: () => boolean, ...args: Args): void {
    const listeners = [...this.#listeners];
    for (const listener of listeners) {
      if (!stands()) return;
      if (!this.#listeners.has(listener)) continue;
      try {
        listener(...args);
      } catch (error) {
        this.#log(error);
      }
    }
  }
}
