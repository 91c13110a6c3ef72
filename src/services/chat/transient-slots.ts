const MOST_TAKEN = 4;
const MOST_WAITING = 32;

/** Holds a slot that others may have, as long as it can do without. Giving up has to release the slot. */
export type Lender = { canSpare: () => boolean; giveUp: () => void };

/** Limits how many sockets stand beside the focused one. Who comes first is served first. */
export class TransientSlots {
  readonly #waiting: (() => void)[] = [];
  readonly #lenders = new Set<Lender>();
  #taken = 0;

  get hasRoom(): boolean {
    return this.#taken < MOST_TAKEN;
  }

  /** Without a time it waits until there is a slot. */
  async acquire(timeoutMs?: number): Promise<void> {
    if (this.hasRoom) {
      this.#taken++;
      return;
    }
    if (this.#waiting.length >= MOST_WAITING) {
      throw new Error("[chat-outbound] transient connection wait queue limit reached");
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#waiting.push(resolve);
    const giveUp = () => {
      this.#waiting.splice(this.#waiting.indexOf(resolve), 1);
      reject(new Error("[chat-outbound] transient connection acquisition timed out"));
    };
    const timer = timeoutMs === undefined ? undefined : setTimeout(giveUp, timeoutMs);
    this.callIn();
    await promise;
    clearTimeout(timer);
  }

  release(): void {
    const next = this.#waiting.shift();
    if (next) next();
    else this.#taken--;
  }

  /** The result ends the offer. */
  lend(lender: Lender): () => void {
    this.#lenders.add(lender);
    return () => void this.#lenders.delete(lender);
  }

  /** Looks whether somebody waits for a slot that a lender can spare by now. */
  callIn(): void {
    if (this.#waiting.length > 0) [...this.#lenders].find(({ canSpare }) => canSpare())?.giveUp();
  }
}
