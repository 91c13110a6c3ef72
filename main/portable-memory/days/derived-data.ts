import { dayPaths } from "../journal/places.ts";
import { sameVersion } from "../journal/read-journal.ts";
import { currentVersion, type Exported } from "./export.ts";

export type Freshness = "current" | "updating" | "failed";

type Worker = { export: (root: string, date: string) => Promise<Exported>; cancel: () => Promise<void> };

const WINDOW_MS = 5000;
const MOST_PENDING = 32;
const ATTEMPTS = 3;

/** Keeps the readable days up with their journals, some seconds behind, and stands still while events are deleted. */
export class DerivedData {
  readonly #worker: Worker;
  readonly #report: (state: Freshness, code?: string) => void;
  #pending = new Map<string, { root: string; date: string }>();
  #timer: NodeJS.Timeout | undefined;
  #generation = 0;
  #drain: Promise<void> | undefined;
  #isMuted = false;

  constructor(worker: Worker, report: (state: Freshness, code?: string) => void) {
    this.#worker = worker;
    this.#report = report;
  }

  /** While this is true, whatever is read of a day may be gone already. */
  get isMutating(): boolean {
    return this.#isMuted;
  }

  changed(root: string, date: string): void {
    if (this.#isMuted) return;
    const key = `${root}/${date}`;
    if (this.#pending.size >= MOST_PENDING && !this.#pending.has(key))
      return this.#report("failed", "export-queue-full");
    if (!this.#pending.has(key)) this.#pending.set(key, { root, date });
    this.#report("updating");
    if (!this.#timer && !this.#drain) this.#timer = setTimeout(() => this.#startDrain(), WINDOW_MS).unref();
  }

  /** Fails with "source-changing" for a journal that grows faster than it can be read. */
  async export(root: string, date: string): Promise<Exported> {
    const generation = this.#generation;
    const check = () => {
      if (generation !== this.#generation || this.#isMuted) throw new Error("export-cancelled");
    };
    const journal = dayPaths(root, date)?.journal;
    if (!journal) throw new Error("invalid-date");
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      check();
      try {
        const exported = await this.#worker.export(root, date);
        check();
        if (!sameVersion(exported.sourceVersion, await currentVersion(journal))) continue;
        this.#report(this.#pending.size ? "updating" : "current");
        return exported;
      } catch (error) {
        if ((error as Error).message !== "source-changed") throw error;
      }
    }
    throw new Error("source-changing");
  }

  async cancel(): Promise<void> {
    this.#generation++;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#pending.clear();
    await this.#worker.cancel();
    await this.#drain;
    this.#report("current");
  }

  async mutate<T>(action: () => Promise<T>): Promise<T> {
    this.#isMuted = true;
    try {
      await this.cancel();
      return await action();
    } finally {
      this.#isMuted = false;
    }
  }

  #startDrain(): void {
    this.#timer = undefined;
    this.#drain = this.#exportPending().finally(() => (this.#drain = undefined));
  }

  async #exportPending(): Promise<void> {
    const generation = this.#generation;
    for (const [key, { root, date }] of this.#pending) {
      if (generation !== this.#generation) return;
      this.#pending.delete(key);
      try {
        await this.export(root, date);
      } catch (error) {
        if (generation === this.#generation) this.#report("failed", (error as Error).message || "export-failed");
      }
    }
  }
}
