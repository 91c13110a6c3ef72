import type { TownSpatialProjection } from "../application/projection.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import type { TownWays } from "./ways.ts";

/** A furnished office, before anybody knows its ways. */
export interface PlannedTown {
  layout: TownLayout;
  world: TownSpatialProjection;
}
export interface Town extends PlannedTown {
  /** Null when they can't be found: then nobody walks, and everybody is put in their place. */
  ways: TownWays | null;
}
export interface TownKeeperOptions {
  findWays(world: TownSpatialProjection, signal: AbortSignal): Promise<TownWays | undefined>;
  now?: () => number;
  /** Gives back what calls it off. */
  after?: (ms: number, run: () => void) => () => void;
  warn?: (text: string) => void;
}

/** Hears of the town that stands from now on, perhaps the same as before. The last one's ways are let go afterwards. */
export type TownListener = (town: Town | undefined) => void;

const RETRY_MS = 5000;
const LONGEST_RETRY_MS = 300_000;
const FAILURES_LAST_MS = 60_000;
/** So many lost ways to one place, or so many lost figures, and the ways are looked for anew. */
const FAILURES_TO_ONE_PLACE = 3;
const FIGURES_WITH_FAILURES = 4;
const REPAIR_AFTER_MS = 1500;
const REPAIR_PAUSE_MS = 30_000;
/** What three times haven't mended won't be mended by the fourth: then the office stays as it is until it changes. */
const MOST_REPAIRS = 3;

interface Failure {
  figure: string;
  place: string;
  at: number;
}

/** There is always one town that works: the old one stands until the ways of the new one are known. */
export class TownKeeper {
  readonly #options: Required<TownKeeperOptions>;
  #town: Town | undefined;
  #wanted: PlannedTown | undefined;
  #search: AbortController | undefined;
  #endWait: (() => void) | undefined;
  #attempts = 0;
  #failures: Failure[] = [];
  #repairs = 0;
  #repairedAt = -Infinity;
  #isRepairDue = false;
  #onTown: TownListener | undefined;

  constructor(options: TownKeeperOptions) {
    this.#options = {
      now: () => performance.now(),
      warn: (text) => console.warn(text),
      after: (ms, run) => {
        const timer = setTimeout(run, ms);
        return () => clearTimeout(timer);
      },
      ...options,
    };
  }

  /** There is a town until the answer is called. */
  open(onTown: TownListener): () => void {
    this.#onTown = onTown;
    return () => {
      this.#rest();
      this.#wanted = undefined;
      const before = this.#town;
      this.#town = undefined;
      onTown(undefined);
      this.#onTown = undefined;
      before?.ways?.dispose();
    };
  }

  get town(): Town | undefined {
    return this.#town;
  }
  get wanted(): PlannedTown | undefined {
    return this.#wanted;
  }

  /** The newest wish holds. What is being built for an older one is given up. */
  want(planned: PlannedTown): void {
    if (!this.#onTown || planned.world.sourceKey === this.#wanted?.world.sourceKey) return;
    this.#wanted = planned;
    this.#rest();
    this.#attempts = 0;
    if (planned.world.sourceKey === this.#town?.world.sourceKey) this.#onTown?.(this.#town);
    else void this.#find(planned);
  }

  /** Somebody doesn't like to wait for the next try. */
  readonly tryAgain = (): void => {
    if (!this.#wanted || this.#search) return;
    this.#rest();
    void this.#find(this.#wanted);
  };

  /** Somebody found no way. When that happens often, the ways may be wrong. */
  wayFailed(figure: string, place: string): void {
    // Whatever is under way brings other ways.
    if (!this.#town?.ways || this.#search || (this.#endWait && !this.#isRepairDue)) return;
    const now = this.#options.now();
    const recent = this.#failures.filter(({ at }) => now - at < FAILURES_LAST_MS).slice(-23);
    this.#failures = [...recent, { figure, place, at: now }];
    const there = this.#failures.filter((one) => one.place === place).length;
    const figures = new Set(this.#failures.map((one) => one.figure)).size;
    if (there < FAILURES_TO_ONE_PLACE && figures < FIGURES_WITH_FAILURES) return;
    if (this.#isRepairDue || this.#repairs >= MOST_REPAIRS) return;
    this.#isRepairDue = true;
    const wait = Math.max(REPAIR_AFTER_MS, this.#repairedAt + REPAIR_PAUSE_MS - now);
    this.#wait(wait, () => {
      this.#isRepairDue = false;
      this.#repairs++;
      this.#repairedAt = this.#options.now();
      if (this.#town) void this.#find(this.#town);
    });
  }

  #wait(ms: number, run: () => void): void {
    this.#endWait = this.#options.after(ms, () => {
      this.#endWait = undefined;
      run();
    });
  }

  #rest(): void {
    this.#search?.abort();
    this.#search = undefined;
    this.#endWait?.();
    this.#endWait = undefined;
    this.#isRepairDue = false;
  }

  async #find({ layout, world }: PlannedTown): Promise<void> {
    const search = new AbortController();
    this.#search = search;
    const ways = await this.#options.findWays(world, search.signal).catch(() => undefined);
    if (search.signal.aborted) return ways?.dispose();
    this.#search = undefined;
    if (!ways) return this.#retry({ layout, world });
    this.#attempts = 0;
    this.#install({ layout, world, ways });
  }

  #install(town: Town): void {
    const before = this.#town;
    this.#town = town;
    this.#failures = [];
    if (before?.world.sourceKey !== town.world.sourceKey) {
      this.#repairs = 0;
      this.#repairedAt = -Infinity;
    }
    this.#onTown?.(town);
    before?.ways?.dispose();
  }

  #retry(planned: PlannedTown): void {
    const { world } = planned;
    // A repair that failed leaves the ways that were there.
    if (this.#town?.ways && this.#town.world.sourceKey === world.sourceKey) return;
    this.#options.warn("[agent-office] the ways of the office couldn't be found; what stood before stays");
    if (this.#town?.ways) this.#onTown?.(this.#town);
    else if (this.#town?.world.sourceKey !== world.sourceKey) this.#install({ ...planned, ways: null });
    const wait = Math.min(LONGEST_RETRY_MS, RETRY_MS * 3 ** this.#attempts++);
    this.#wait(wait, () => void this.#find(planned));
  }
}
