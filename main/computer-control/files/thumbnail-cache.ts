import { InTurn } from "#shared/in-turn.ts";

const TTL_MS = 10 * 60_000;
const MOST_ENTRIES = 512;
const MOST_BYTES = 32 * 1024 * 1024;

type Entry = { bytes: Uint8Array; until: number };

/** Small pictures that were asked for lately. They are drawn one after the other, and each once. */
export class PCThumbnailCache {
  readonly #entries = new Map<string, Entry>();
  readonly #drawing = new Map<string, Promise<Uint8Array | undefined>>();
  readonly #turn = new InTurn();
  readonly #now: () => number;
  #size = 0;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  read(key: string): Uint8Array | undefined {
    for (const [other, { until }] of this.#entries) if (until <= this.#now()) this.#drop(other);
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return entry.bytes;
  }

  load(key: string, render: () => Promise<Uint8Array | undefined>): Promise<Uint8Array | undefined> {
    const drawing =
      this.#drawing.get(key) ??
      this.#turn
        .run("", async () => {
          const bytes = await render();
          if (bytes) this.#store(key, bytes);
          return bytes;
        })
        .finally(() => this.#drawing.delete(key));
    this.#drawing.set(key, drawing);
    return drawing;
  }

  clear(): void {
    this.#entries.clear();
    this.#size = 0;
  }

  #store(key: string, bytes: Uint8Array): void {
    this.#drop(key);
    this.#entries.set(key, { bytes, until: this.#now() + TTL_MS });
    this.#size += bytes.length;
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= MOST_ENTRIES && this.#size <= MOST_BYTES) return;
      this.#drop(oldest);
    }
  }

  #drop(key: string): void {
    this.#size -= this.#entries.get(key)?.bytes.length ?? 0;
    this.#entries.delete(key);
  }
}
