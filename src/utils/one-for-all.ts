/** Runs work once for all who ask for the same while it runs; each gets the same answer. */
export class OneForAll<T, Key = string> {
  readonly #running = new Map<Key, Promise<T>>();

  run(key: Key, work: () => Promise<T>): Promise<T> {
    const running = this.#running.get(key);
    if (running) return running;
    const started = work().finally(() => this.#running.delete(key));
    this.#running.set(key, started);
    return started;
  }
}
