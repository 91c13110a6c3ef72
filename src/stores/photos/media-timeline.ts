import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { Listeners } from "#src/utils/listeners.ts";
import { captureTime, dayAt, dayNamed } from "#src/utils/photos/capture-time.ts";
import { type DayRun, mergedRuns, movedPlace, runsOf } from "#src/utils/photos/day-runs.ts";
import {
  dayRunsOf,
  indexCoverToMediaItem,
  indexDays,
  mediaBucketsFromIndex,
  type MonthBucket,
} from "#src/utils/photos/media-groups.ts";

const TYPES: readonly number[] = [FileType.Image, FileType.Video];
const PAGE = 200;
/** More at once would only wait for one another. */
const AT_ONCE = 2;
/** For a selection nobody waits to see a certain one. */
const SELECTED_AT_ONCE = 4;
const ANOTHER_TRY_MS = 3000;

type Client = Pick<
  LocalServerClient,
  "deviceSn" | "ensureAuth" | "nasFileIndexDBList" | "nasFileIndexTimeBuckets" | "getMediaTimelineBuckets"
>;

/** Pictures in their order, of which not all have to be known yet. */
export type MediaSource = {
  readonly total: number;
  /** Of which day they are. */
  readonly runs: readonly DayRun[];
  item: (place: number) => MediaItem | undefined;
  /** -1 when it isn't there, or not known yet. */
  placeOf: (path: string) => number;
  /** These can be seen now. */
  show: (first: number, end: number) => void;
  /** Asks for what isn't known of these places. */
  load: (places: readonly number[]) => Promise<MediaItem[]>;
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

/** This computer's distance to the world's clock, as devices take it: "+02:00". */
function timezoneOffset(now = new Date()): string {
  const minutes = -now.getTimezoneOffset();
  const two = (value: number) => String(Math.trunc(Math.abs(value))).padStart(2, "0");
  return `${minutes < 0 ? "-" : "+"}${two(minutes / 60)}:${two(minutes % 60)}`;
}

async function countPictures(client: Client, types: readonly number[]): Promise<Counts> {
  try {
    const asked = { sort_type: 5, sort_order: 1, time_tpl: "YYYY-MM-DD", timezone_offset: timezoneOffset() };
    const answer = await client.nasFileIndexTimeBuckets({ types, scope: "user", ...asked });
    const { time_buckets, total = 0 } = answer;
    if (!time_buckets) throw new Error("Invalid time buckets response");
    return { days: dayRunsOf(indexDays(time_buckets)), total, months: mediaBucketsFromIndex({ time_buckets }) };
  } catch (error) {
    console.info("[photos] the device's index doesn't count days", error);
    const { buckets, total = 0 } = await client.getMediaTimelineBuckets({ types, group_by: "day" });
    const time_buckets = buckets.flatMap(({ key, count, cover }) =>
      dayNamed(String(key)) ? [{ time_bucket: key, count, cover: asIndexRow(cover) }] : [],
    );
    return { days: dayRunsOf(indexDays(time_buckets)), total, months: mediaBucketsFromIndex({ time_buckets }) };
  }
}

const asIndexRow = (cover: unknown) => {
  const item = cover as Partial<MediaItem> | undefined;
  return item && { ...item, name: item.filename, created_at: item.taken_at };
};

/**
 * All pictures of a device. One answer tells how many each day has, so that each has its place before it is known; pages
 * are read where somebody looks. When others come or go meanwhile, everything moves with them at once.
 */
export class MediaTimeline {
  #client: Client;
  readonly #types: readonly number[];
  #state: TimelineState = { phase: "loading", source: NOTHING, months: [] };
  #counts: Counts | undefined;
  #pages = new Map<number, Page>();
  #places = new Map<string, number>();
  #view = { first: 0, end: 1 };
  readonly #loading = new Map<number, AbortController>();
  readonly #listeners = new Listeners<[]>();
  /** Grows with every count: what was asked for before has another meaning afterwards. */
  #generation = 0;
  #again: ReturnType<typeof setTimeout> | undefined;
  #isCounting = false;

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

  end(): void {
    this.#generation++;
    clearTimeout(this.#again);
    for (const loading of this.#loading.values()) loading.abort();
  }

  /** Counts anew, and keeps what is looked at in its place. */
  async refresh(): Promise<void> {
    if (this.#isCounting) return;
    this.#isCounting = true;
    const generation = ++this.#generation;
    for (const loading of this.#loading.values()) loading.abort();
    this.#loading.clear();
    try {
      await this.#client.ensureAuth();
      const counts = await countPictures(this.#client, this.#types);
      if (generation !== this.#generation) return;
      const before = this.#counts;
      const moved = (place: number) =>
        before ? movedPlace(before.days, counts.days, place) : { place, isExact: false };
      const pages = await this.#read(moved(this.#view.first).place, moved(this.#view.end).place, counts.total);
      if (generation !== this.#generation) return;
      this.#counts = counts;
      this.#pages = pages;
      this.#places = placesOf(pages);
      this.#tell({ phase: "ready", ...(before && { moved }) });
    } catch (error) {
      if (generation !== this.#generation) return;
      console.warn("[photos] the pictures can't be counted", error);
      // What is there stays; the next look asks again.
      if (!this.#counts) this.#tell({ phase: "failed" });
    } finally {
      this.#isCounting = false;
      if (generation === this.#generation) this.#loadNext();
    }
  }

  /** The pages of what is looked at come together with the count, so that no tile is empty in between. */
  async #read(first: number, end: number, total: number): Promise<Map<number, Page>> {
    const numbers = pagesOf(first, Math.min(end, total)).slice(0, 2);
    const pages = await Promise.all(numbers.map(async (page) => [page, await this.#ask(page)] as const));
    return new Map(pages.map(([page, { items }]) => [page, withRuns(items)]));
  }

  async #ask(page: number, signal?: AbortSignal): Promise<{ items: MediaItem[]; total: number }> {
    const asked = {
      types: this.#types,
      scope: "user",
      sort_type: 5,
      sort_order: 1,
      page: page + 1,
      size: PAGE,
    } as const;
    const { items, total } = await this.#client.nasFileIndexDBList({ ...asked, ...(signal && { signal }) });
    return { items: items.flatMap((row) => indexCoverToMediaItem(row) ?? []), total };
  }

  #tell(changes: Partial<Pick<TimelineState, "phase" | "moved">>): void {
    const { days = [], total = 0, months = [] } = this.#counts ?? {};
    const known = new Map([...this.#pages].map(([page, { runs }]) => [page, runs]));
    const [pages, places] = [this.#pages, this.#places];
    const source: MediaSource = {
      total,
      runs: mergedRuns(days, total, known, PAGE),
      item: (place) => pages.get(Math.floor(place / PAGE))?.items[place % PAGE],
      placeOf: (path) => places.get(path) ?? -1,
      show: this.#show,
      load: this.#load,
    };
    this.#state = { phase: this.#state.phase, ...changes, source, months };
    this.#listeners.tell();
  }

  readonly #show = (first: number, end: number): void => {
    this.#view = { first, end };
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
    if (!this.#counts || this.#isCounting) return;
    for (const page of this.#wantedPages()) {
      if (this.#loading.size >= AT_ONCE) return;
      if (!this.#pages.has(page) && !this.#loading.has(page)) void this.#loadPage(page);
    }
  }

  async #loadPage(page: number): Promise<void> {
    const generation = this.#generation;
    const loading = new AbortController();
    this.#loading.set(page, loading);
    const isWanted = () => generation === this.#generation && this.#loading.get(page) === loading;
    try {
      const { items, total } = await this.#ask(page, loading.signal);
      if (!isWanted()) return;
      this.#loading.delete(page);
      if (this.#take(page, items, total)) this.#tell({});
      else void this.refresh();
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

  /** False when pictures have come or gone since they were counted. */
  #take(page: number, items: MediaItem[], total: number): boolean {
    if (total !== this.#counts?.total) return false;
    // Somebody looked at it while it was read for a selection, or the other way round.
    if (this.#pages.has(page)) return true;
    if (items.some(({ path }) => this.#places.has(path))) return false;
    this.#pages.set(page, withRuns(items));
    for (const [at, { path }] of items.entries()) this.#places.set(path, page * PAGE + at);
    return true;
  }

  readonly #load = async (places: readonly number[]): Promise<MediaItem[]> => {
    const generation = this.#generation;
    const missing = [...new Set(places.map((place) => Math.floor(place / PAGE)))].filter(
      (page) => !this.#pages.has(page),
    );
    for (let at = 0; at < missing.length; at += SELECTED_AT_ONCE) {
      const pages = missing.slice(at, at + SELECTED_AT_ONCE).filter((page) => !this.#pages.has(page));
      const answers = await Promise.all(pages.map(async (page) => ({ page, ...(await this.#ask(page)) })));
      const isTaken = ({ page, items, total }: (typeof answers)[number]) => this.#take(page, items, total);
      if (generation !== this.#generation || !answers.every(isTaken))
        throw new Error("Pictures came or went meanwhile");
    }
    if (missing.length) this.#tell({});
    const { source } = this.#state;
    return places.flatMap((place) => source.item(place) ?? []);
  };
}

const withRuns = (items: MediaItem[]): Page => ({ items, runs: runsOf(items.map((item) => dayAt(captureTime(item)))) });

function placesOf(pages: ReadonlyMap<number, Page>): Map<string, number> {
  const entries = [...pages].flatMap(([page, { items }]) =>
    items.map(({ path }, at) => [path, page * PAGE + at] as const),
  );
  return new Map(entries);
}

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
  };
}
