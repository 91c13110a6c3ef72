import { isRecent } from "#src/utils/is-recent.ts";
import { type Standing, standingNow } from "#src/utils/session/index.ts";

/** The cloud ends a started change after some minutes; one that was begun ahead must leave time to use it. */
const MOST_MS = 2 * 60_000;

/** A change that can begin before its page opens, so that nobody waits there. */
export class BegunAhead<Change> {
  readonly #start: () => Promise<Change>;
  #begun: { standing: Standing; at: number; change: Promise<Change> } | undefined;

  constructor(start: () => Promise<Change>) {
    this.#start = start;
  }

  begin(): Promise<Change> {
    const fresh = this.#fresh();
    if (fresh) return fresh;
    const begun = { standing: standingNow(), at: Date.now(), change: this.#start() };
    this.#begun = begun;
    begun.change.catch(() => {
      if (this.#begun === begun) this.#begun = undefined;
    });
    return begun.change;
  }

  /** The change that was begun ahead, once, or a new one. */
  async take(): Promise<Change> {
    const { check } = standingNow();
    const fresh = this.#fresh();
    this.#begun = undefined;
    const change = await (fresh ?? this.#start());
    check();
    return change;
  }

  #fresh(): Promise<Change> | undefined {
    const begun = this.#begun;
    return begun && !begun.standing.isOver() && isRecent(begun.at, MOST_MS) ? begun.change : undefined;
  }
}
