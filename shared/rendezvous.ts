/** Two sides that meet under a name, whoever comes first. */
export class Rendezvous<T> {
  readonly #places = new Map<string, PromiseWithResolvers<T>>();

  give(name: string, value: T): void {
    this.#place(name).resolve(value);
  }

  /** Undefined when nothing was given before the signal. The place is left to others until `forget`. */
  take(name: string, until: AbortSignal): Promise<T | undefined> {
    const { promise } = this.#place(name);
    if (until.aborted) return Promise.resolve(undefined);
    return new Promise((resolve, reject) => {
      const give = () => resolve(undefined);
      until.addEventListener("abort", give, { once: true });
      promise.then(resolve, reject).finally(() => until.removeEventListener("abort", give));
    });
  }

  forget(name: string): void {
    this.#places.delete(name);
  }

  forgetAll(prefix: string): void {
    for (const name of this.#places.keys()) if (name.startsWith(prefix)) this.#places.delete(name);
  }

  #place(name: string): PromiseWithResolvers<T> {
    const place = this.#places.get(name) ?? Promise.withResolvers<T>();
    this.#places.set(name, place);
    return place;
  }
}
