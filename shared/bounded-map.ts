/** A map that forgets its oldest entry when it is full. Setting a key makes it the newest. */
export class BoundedMap<K, V> extends Map<K, V> {
  readonly #limit: number;
  readonly #onForgotten: ((value: V, key: K) => void) | undefined;

  constructor(limit = 256, onForgotten?: (value: V, key: K) => void) {
    super();
    this.#limit = limit;
    this.#onForgotten = onForgotten;
  }

  override set(key: K, value: V): this {
    this.delete(key);
    super.set(key, value);
    if (this.size > this.#limit) {
      const [oldest] = this.keys();
      const forgotten = this.get(oldest as K) as V;
      this.delete(oldest as K);
      this.#onForgotten?.(forgotten, oldest as K);
    }
    return this;
  }
}

/** A map of its own with the same entries, for state that is replaced and never changed. */
export function boundedCopy<K, V>(map: ReadonlyMap<K, V>): BoundedMap<K, V> {
  const copy = new BoundedMap<K, V>();
  for (const [key, value] of map) copy.set(key, value);
  return copy;
}
