import { Scope } from "#shared/scope.ts";
import { subscribeRegion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { createStore, type StoreApi } from "zustand";

export type RunState = {
  /** Something runs that nothing else may overtake. */
  busy: boolean;
  error: unknown;
  /** The account or the region is another one now. */
  invalidated: boolean;
};

/** One purchase on the screen: it does one thing at a time, and ends with its view, its account and its region. */
export abstract class PurchaseRun<State extends object> {
  readonly store: StoreApi<State & RunState>;
  protected life: Scope | undefined;
  #running: AbortController | undefined;
  /** Rises with everything that is begun; what was only looked up before may be older than its result. */
  #generation = 0;

  constructor(state: State) {
    this.store = createStore(() => ({ ...state, busy: true, error: undefined, invalidated: false }));
  }

  protected get now(): State & RunState {
    return this.store.getState();
  }
  protected set(change: Partial<State & RunState>): void {
    this.store.setState(change);
  }

  /** Begins, or goes on after a break; the result ends it. */
  start(): () => void {
    const life = new Scope();
    this.life = life;
    const invalidate = () => {
      life.end();
      this.set({ invalidated: true, busy: false } as Partial<State & RunState>);
    };
    life.add(subscribeSessionEpochBoundary(invalidate));
    life.add(subscribeRegion(invalidate));
    life.add(() => {
      this.#running?.abort(new DOMException("The purchase is no longer on show", "AbortError"));
      this.#running = undefined;
      if (this.life === life) this.life = undefined;
    });
    // What is shown and hidden in one go, as a view that is drawn twice, asks nothing.
    queueMicrotask(() => {
      if (!life.ended) this.begin(life);
    });
    return () => life.end();
  }

  protected abstract begin(life: Scope): void;

  /** Runs alone; whoever comes meanwhile is refused, so a second click does nothing. */
  protected async alone(
    work: (signal: AbortSignal) => Promise<void>,
    explain: (error: unknown, signal: AbortSignal) => Promise<void> | void = () => {},
  ): Promise<void> {
    if (!this.life || this.#running) return;
    const mine = (this.#running = new AbortController());
    this.#generation++;
    this.set({ busy: true, error: undefined } as Partial<State & RunState>);
    const stands = () => this.#running === mine;
    try {
      await work(mine.signal);
    } catch (error) {
      if (!stands()) return;
      this.set({ error } as Partial<State & RunState>);
      await Promise.resolve(explain(error, mine.signal)).catch((further: unknown) => {
        if (stands()) this.set({ error: further } as Partial<State & RunState>);
      });
    } finally {
      if (stands()) {
        this.#running = undefined;
        this.set({ busy: false } as Partial<State & RunState>);
      }
    }
  }

  /** A look from outside of all that: dropped when something was begun meanwhile. Answers whether it succeeded. */
  protected async look<T>(read: (signal: AbortSignal) => Promise<T>, take: (result: T) => void): Promise<boolean> {
    const { life } = this;
    if (!life || this.#running) return true;
    const generation = this.#generation;
    const stands = () => this.life === life && !life.ended && this.#generation === generation;
    const reading = new AbortController();
    const own = life.child();
    own.add(() => reading.abort());
    try {
      const result = await read(reading.signal);
      if (stands()) take(result);
      return true;
    } catch (error) {
      if (stands()) this.set({ error } as Partial<State & RunState>);
      return false;
    } finally {
      own.end();
    }
  }
}
