import type { ReadMode } from "#src/services/device-ota/packages.ts";

type Running<T> = { mode: ReadMode; answer: Promise<T> };

/**
 * One look at a time for all who ask. A poll takes whatever comes; who wants a fresh look never gets a poll's answer, and
 * waits for its end instead.
 */
export class PackageReads<T> {
  #running: Running<T> | undefined;
  #next: Promise<T> | undefined;

  read(mode: ReadMode, look: (mode: ReadMode) => Promise<T>): Promise<T> {
    const running = this.#running;
    if (!running) return this.#begin(mode, look);
    if (mode === "cached" || running.mode === "auto") return running.answer;
    const begin = () => {
      this.#next = undefined;
      return this.read("auto", look);
    };
    return (this.#next ??= running.answer.then(begin, begin));
  }

  /** What runs still answers its own callers, and nobody else. */
  reset(): void {
    this.#running = undefined;
    this.#next = undefined;
  }

  #begin(mode: ReadMode, look: (mode: ReadMode) => Promise<T>): Promise<T> {
    const own: Running<T> = {
      mode,
      answer: look(mode).finally(() => {
        if (this.#running === own) this.#running = undefined;
      }),
    };
    this.#running = own;
    return own.answer;
  }
}
