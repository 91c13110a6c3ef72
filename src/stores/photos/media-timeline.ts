import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { Listeners } from "#shared/listeners.ts";
import { captureTime, dayAt, dayNamed } from "#src/utils/photos/capture-time.ts";
import { type DayRun, mergedRuns, movedPlace, runsOf } from "#src/utils/photos/day-runs.ts";
import {
  dayRunsOf,
  indexCoverToMediaItem,
  indexDays,
  type MonthBucket,
  monthBuckets,
} from "#src/utils/photos/media-groups.ts";
import { type Gap, placeOfRow, rowAt } from "#src/utils/photos/missing-rows.ts";
import { newestQuestion } from "#src/utils/session/index.ts";

const TYPES: readonly number[] = [FileType.Image, FileType.Video];
const PAGE = 200;
/** More at once would only wait for one another. */
const AT_ONCE = 2;
/** For a selection nobody waits to see a certain one. */
const SELECTED_AT_ONCE = 4;
const ANOTHER_TRY_MS = 3000;
/** Between the counts that follow one that failed. */
const RESTS_MS = [1000, 4000, 16_000];
/** Between two counts that nobody has asked for; each further one waits twice as long. */
const [SHORTEST_REST_MS, LONGEST_REST_MS] = [60_000, 16 * 60_000];

type Client = Pick<
  LocalServerClient,
  "deviceSn" | "ensureAuth" | "nasFileIndexDBList" | "nasFileIndexTimeBuckets" | "getMediaTimelineBuckets"
>;

/** Pictures in their order, of which not all have to be known yet. */
export type MediaSource = {
  readonly total: number;
  /** More of it is still being read, and comes by itself. */
  readonly isGrowing?: boolean;
  /** Of which day they are. */
  readonly runs: readonly DayRun[];
  item: (place: number) => MediaItem | undefined;
  /** -1 when it isn't there, or not known yet. */
  placeOf: (path: string) => number;
  /** These can be seen now. */
  show: (first: number, end: number) => void;
  /** Asks for what isn't known of these places. */
  load: (places: readonly number[]) => Promise<MediaItem[]>;
  /** The same list when these have just gone; for lists that are known as a whole. */
  without?: (paths: ReadonlySet<string>) => MediaSource;
};

export type TimelineState = {
  phase: "loading" | "ready" | "failed";
  source: MediaSource;
  /** With their covers, for the years. */
  months: readonly MonthBucket[];
  /** Where pictures have gone since the state before, when others came or went. */
  moved?: (place: number) => { place: number; isExact: boolean };
};

const NOTHING: MediaSource = {
  total: 0,
  runs: [],
  item: () => undefined,
  placeOf: () => -1,
  show: () => {},
  load: async () => [],
};

type Counts = { days: DayRun[]; total: number; months: MonthBucket[] };
type Page = { items: MediaItem[]; runs: DayRun[] };
type Answer = { page: number; items: MediaItem[]; total: number };

/** This computer's distance to the world's clock, as devices take it: "+02:00". */
function timezoneOffset(now = new Date()): string {
  const minutes = -now.getTimezoneOffset();
  const two = (value: number) => String(Math.trunc(Math.abs(value))).padStart(2, "0");
  return `${minutes < 0 ? "-" : "+"}${two(minutes / 60)}:${two(minutes % 60)}`;
}

const countsOf = (days: ReturnType<typeof indexDays>, total: number): Counts => ({
  days: dayRunsOf(days),
  total,
  months: monthBuckets(days),
});

async function countPictures(client: Client, types: readonly number[]): Promise<Counts> {
  try {
    const asked = { sort_type: 5, sort_order: 1, time_tpl: "YYYY-MM-DD", timezone_offset: timezoneOffset() };
    const answer = await client.nasFileIndexTimeBuckets({ types, scope: "user", ...asked });
    const { time_buckets, total = 0 } = answer;
    if (!time_buckets) throw new Error("Invalid time buckets response");
    return countsOf(indexDays(time_buckets), total);
  } catch (error) {
    console.info("[photos] the device's index doesn't count days", error);
    const { buckets, total = 0 } = await client.getMediaTimelineBuckets({ types, group_by: "day" });
    const time_buckets = buckets.flatMap(({ key, count, cover }) => {
      // Some devices count months whatever they are asked; the days come with the rows.
      const time_bucket = /^\d{4}-\d\d$/.test(String(key)) ? `${String(key)}-01` : String(key);
      return dayNamed(time_bucket) ? [{ time_bucket, count, cover: asIndexRow(cover) }] : [];
    });
    return countsOf(indexDays(time_buckets), total);
  }
}

const asIndexRow = (cover: unknown) => {
  const item = cover as Partial<MediaItem> | undefined;
  return item && { ...item, name: item.filename, created_at: item.taken_at };
};

/**
 * All pictures of a device. One answer tells how many each day has, so that each has its place before it is known; pages
 * are read where somebody looks. When others come or go meanwhile, everything moves with them at once.
 *
 * Rows are counted as the device lists them. Some of those that it has counted may be missing or come twice; they are left
 * out of the places that others see.
 */
export class MediaTimeline {
  #client: Client;
  readonly #types: readonly number[];
  #state: TimelineState = { phase: "loading", source: NOTHING, months: [] };
  #counts: Counts | undefined;
  /** How long the list was when it was counted. It need not agree with the days. */
  #listed = 0;
  #pages = new Map<number, Page>();
  #rows = new Map<string, number>();
  #gaps: readonly Gap[] = [];
  /** In rows. */
  #view = { first: 0, end: 1 };
  readonly #loading = new Map<number, AbortController>();
  readonly #listeners = new Listeners();
  /** Grows with every count: what was asked for before has another meaning afterwards. */
  readonly #questions = newestQuestion();
  #again: ReturnType<typeof setTimeout> | undefined;
  #counting: Promise<void> | undefined;
  #isCountOwed = false;
  #rest = { ms: SHORTEST_REST_MS, until: -Infinity };
  #afterRest: ReturnType<typeof setTimeout> | undefined;
  /** Counts in a row that have failed. */
  #failures = 0;
  #hasEnded = false;

  constructor(client: Client, types: readonly number[] = TYPES) {
    this.#client = client;
    this.#types = types;
  }

  subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);
  getState = (): TimelineState => this.#state;

  /** The same device by another way. */
  goOnWith(client: Client): void {
    this.#client = client;
  }

  /** For whoever comes back after the end. */
  begin(): void {
    this.#hasEnded = false;
  }

  end(): void {
    this.#hasEnded = true;
    this.#questions.drop();
    clearTimeout(this.#again);
    clearTimeout(this.#afterRest);
    this.#afterRest = undefined;
    for (const loading of this.#loading.values()) loading.abort();
  }

  /** Counts anew, and keeps what is looked at in its place. What has happened during a count gives another one. */
  refresh(): Promise<void> {
    this.#failures = 0;
    return this.#countAnew();
  }

  #countAnew(): Promise<void> {
    // A deletion or an upload may end after its page.
    if (this.#hasEnded) return Promise.resolve();
    if (this.#counting) this.#isCountOwed = true;
    else this.#counting = this.#countWhileOwed();
    return this.#counting;
  }

  async #countWhileOwed(): Promise<void> {
    do {
      this.#isCountOwed = false;
      await this.#count();
    } while (this.#isCountOwed && !this.#hasEnded);
    this.#counting = undefined;
    this.#loadNext();
  }

  #count(): Promise<void> {
    return this.#questions.ask(async (isNewest) => {
      for (const loading of this.#loading.values()) loading.abort();
      this.#loading.clear();
      try {
        await this.#client.ensureAuth();
        // Whoever comes for the first time looks at the newest ones, and needn't wait for the count to ask for them.
        const [counts, newest] = await Promise.all([
          countPictures(this.#client, this.#types),
          this.#counts ? undefined : this.#ask(0),
        ]);
        if (!isNewest()) return;
        const before = this.#counts;
        const moved = (row: number) =>
          before ? movedPlace(before.days, counts.days, row) : { place: row, isExact: false };
        // Where they differ, pictures may have come in between.
        const answers =
          newest?.total === counts.total
            ? [newest]
            : await this.#read(moved(this.#view.first).place, moved(this.#view.end).place, counts.total);
        if (!isNewest()) return;
        this.#counts = counts;
        this.#pages = new Map();
        this.#rows = new Map();
        for (const answer of answers) this.#keep(answer);
        this.#listed = this.#counts.total;
        this.#tell({ phase: "ready" }, before && moved);
      } catch (error) {
        if (!isNewest()) return;
        console.warn("[photos] the pictures can't be counted", error);
        if (!this.#counts) return this.#tell({ phase: "failed" });
        // What is there stays, also what was just deleted. So the next look comes soon.
        const rest = RESTS_MS[this.#failures++];
        clearTimeout(this.#again);
        if (rest !== undefined) this.#again = setTimeout(() => void this.#countAnew(), rest);
      }
    });
  }

  /**
   * Rows and counts differ. That may be news, and is looked at once without delay; but with some devices they always do, so
   * that a pause follows, and longer ones after it. False while one has to live with it.
   */
  #countForDifference(): boolean {
    const now = performance.now();
    const { ms, until } = this.#rest;
    if (now < until) {
      this.#afterRest ??= setTimeout(() => {
        this.#afterRest = undefined;
        this.#countForDifference();
      }, until - now);
      return false;
    }
    const next = now > until + ms ? SHORTEST_REST_MS : Math.min(2 * ms, LONGEST_REST_MS);
    this.#rest = { ms: next, until: now + next };
    void this.refresh();
    return true;
  }

  /** The pages of what is looked at come together with the count, so that no tile is empty in between. */
  #read(first: number, end: number, total: number): Promise<Answer[]> {
    const numbers = pagesOf(first, Math.min(end, total)).slice(0, 2);
    return Promise.all(numbers.map((page) => this.#ask(page)));
  }

  async #ask(page: number, signal?: AbortSignal): Promise<Answer> {
    const asked = {
      types: this.#types,
      scope: "user",
      sort_type: 5,
      sort_order: 1,
      page: page + 1,
      size: PAGE,
    } as const;
    const { items, total } = await this.#client.nasFileIndexDBList({ ...asked, ...(signal && { signal }) });
    return { page, items: items.flatMap((row) => indexCoverToMediaItem(row) ?? []), total };
  }

  #tell(changes: { phase?: TimelineState["phase"] }, movedRow?: TimelineState["moved"]): void {
    const { days = [], total = 0, months = [] } = this.#counts ?? {};
    const known = new Map([...this.#pages].map(([page, { runs }]) => [page, runs]));
    const [pages, rows, before] = [this.#pages, this.#rows, this.#gaps];
    const gaps = gapsOf(pages, total);
    this.#gaps = gaps;
    const placeOf = (row: number) => placeOfRow(gaps, row);
    const moved = (place: number) => {
      const old = rowAt(before, place);
      const { place: row, isExact } = movedRow?.(old) ?? { place: old, isExact: true };
      return { place: placeOf(row), isExact: isExact && rowAt(gaps, placeOf(row)) === row };
    };
    const hasMoved = movedRow !== undefined || JSON.stringify(before) !== JSON.stringify(gaps);
    const length = total - gaps.reduce((sum, { count }) => sum + count, 0);
    const source: MediaSource = {
      total: length,
      runs: mergedRuns(days, total, known, PAGE),
      item: (place) => itemAt(pages, rowAt(gaps, place)),
      placeOf: (path) => {
        const row = rows.get(path);
        return row === undefined || row >= total ? -1 : placeOf(row);
      },
      show: this.#show,
      load: (places) =>
        places.length < length ? this.#load(places.map((place) => rowAt(gaps, place))) : this.#loadAll(total),
    };
    this.#state = { phase: this.#state.phase, ...changes, ...(hasMoved && { moved }), source, months };
    this.#listeners.tell();
  }

  readonly #show = (first: number, end: number): void => {
    this.#view = { first: rowAt(this.#gaps, first), end: rowAt(this.#gaps, end) };
    const wanted = this.#wantedPages();
    for (const [page, loading] of this.#loading) {
      if (wanted.includes(page)) continue;
      loading.abort();
      this.#loading.delete(page);
    }
    this.#loadNext();
  };

  /** What can be seen comes first, then what lies a screen away. */
  #wantedPages(): number[] {
    const { first, end } = this.#view;
    const total = this.#counts?.total ?? 0;
    const near = pagesOf(Math.max(2 * first - end, 0), Math.min(2 * end - first, total));
    return [...new Set([...pagesOf(first, Math.min(end, total)), ...near])];
  }

  #loadNext(): void {
    if (!this.#counts || this.#counting || this.#hasEnded) return;
    for (const page of this.#wantedPages()) {
      if (this.#loading.size >= AT_ONCE) return;
      if (!this.#pages.has(page) && !this.#loading.has(page)) void this.#loadPage(page);
    }
  }

  async #loadPage(page: number): Promise<void> {
    const isNewest = this.#questions.still();
    const loading = new AbortController();
    this.#loading.set(page, loading);
    const isWanted = () => isNewest() && this.#loading.get(page) === loading;
    try {
      const answer = await this.#ask(page, loading.signal);
      if (!isWanted()) return;
      this.#loading.delete(page);
      // With a new count the view comes, too.
      if (this.#differs(answer) && this.#countForDifference()) return;
      this.#keep(answer);
      this.#tell({});
    } catch (error) {
      if (!isWanted()) return;
      this.#loading.delete(page);
      console.warn("[photos] a page of pictures didn't come", error);
      clearTimeout(this.#again);
      this.#again = setTimeout(() => this.#loadNext(), ANOTHER_TRY_MS);
      return;
    }
    this.#loadNext();
  }

  /** Whether pictures seem to have come or gone since they were counted. */
  #differs({ page, items, total }: Answer): boolean {
    return total !== this.#listed || (!this.#pages.has(page) && items.some(({ path }) => this.#rows.has(path)));
  }

  /** Whatever stands in two rows stays in the first one that was known. */
  #keep({ page, items, total }: Answer): void {
    // Somebody looked at it while it was read for a selection, or the other way round.
    if (this.#pages.has(page) || !this.#counts) return;
    const fresh = unique(items).filter(({ path }) => !this.#rows.has(path));
    this.#pages.set(page, withRuns(fresh));
    for (const [at, { path }] of fresh.entries()) this.#rows.set(path, page * PAGE + at);
    this.#counts = { ...this.#counts, total };
  }

  async #load(rows: readonly number[]): Promise<MediaItem[]> {
    const isNewest = this.#questions.still();
    const missing = this.#missingOf(rows.map((row) => Math.floor(row / PAGE)));
    for (let at = 0; at < missing.length; at += SELECTED_AT_ONCE) {
      const pages = this.#missingOf(missing.slice(at, at + SELECTED_AT_ONCE));
      const answers = await Promise.all(pages.map((page) => this.#ask(page)));
      const hasChanged = answers.some(({ total }) => total !== this.#listed);
      if (hasChanged) void this.refresh();
      // A row may hold another picture now than the one that was meant.
      if (hasChanged || !isNewest()) throw new Error("Pictures came or went meanwhile");
      for (const answer of answers) this.#keep(answer);
    }
    if (missing.length) this.#tell({});
    return rows.flatMap((row) => itemAt(this.#pages, row) ?? []);
  }

  /** Who wants all of them can't get a wrong one, whatever comes or goes meanwhile. */
  async #loadAll(total: number): Promise<MediaItem[]> {
    const isNewest = this.#questions.still();
    const found = [...this.#pages.values()].map(({ items }) => items);
    const missing = this.#missingOf(pagesOf(0, total));
    for (let at = 0; at < missing.length; at += SELECTED_AT_ONCE) {
      const answers = await Promise.all(missing.slice(at, at + SELECTED_AT_ONCE).map((page) => this.#ask(page)));
      found.push(...answers.map(({ items }) => items));
      if (isNewest()) for (const answer of answers) this.#keep(answer);
    }
    if (missing.length && isNewest()) this.#tell({});
    return unique(found.flat());
  }

  readonly #missingOf = (pages: readonly number[]) => [...new Set(pages)].filter((page) => !this.#pages.has(page));
}

const itemAt = (pages: ReadonlyMap<number, Page>, row: number) => pages.get(Math.floor(row / PAGE))?.items[row % PAGE];
const unique = (items: readonly MediaItem[]) => [...new Map(items.map((item) => [item.path, item])).values()];

/** What a page lacks is missing at its end. */
const gapsOf = (pages: ReadonlyMap<number, Page>, total: number): Gap[] =>
  [...pages]
    .map(([page, { items }]) => ({
      row: page * PAGE + items.length,
      count: Math.min(PAGE, total - page * PAGE) - items.length,
    }))
    .filter(({ count }) => count > 0)
    .toSorted((a, b) => a.row - b.row);

const withRuns = (items: MediaItem[]): Page => ({ items, runs: runsOf(items.map((item) => dayAt(captureTime(item)))) });

function pagesOf(first: number, end: number): number[] {
  const from = Math.floor(first / PAGE);
  return Array.from({ length: Math.max(Math.ceil(end / PAGE) - from, 1) }, (_, at) => from + at);
}

/** A list that is known as a whole, such as the hits of a search. */
export function listSource(items: readonly MediaItem[]): MediaSource {
  const places = new Map(items.map(({ path }, at) => [path, at]));
  return {
    total: items.length,
    runs: runsOf(items.map((item) => dayAt(captureTime(item)))),
    item: (place) => items[place],
    placeOf: (path) => places.get(path) ?? -1,
    show: () => {},
    load: async (wanted) => wanted.flatMap((place) => items[place] ?? []),
    without: (paths) => listSource(items.filter(({ path }) => !paths.has(path))),
  };
}

/** A list whose rest is still being read. Whoever takes all of it gets the rest, too, which `loadAll` knows. */
export function growingSource(items: readonly MediaItem[], loadAll: () => Promise<MediaItem[]>): MediaSource {
  const known = listSource(items);
  return {
    ...known,
    isGrowing: true,
    load: (places) => (places.length && places.length >= known.total ? loadAll() : known.load(places)),
    without: (paths) =>
      growingSource(
        items.filter(({ path }) => !paths.has(path)),
        loadAll,
      ),
  };
}
