import { useEffect, useMemo } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { NasFileItem } from "#shared/device-files.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { t } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError, isNotFound } from "#src/services/device-files/file-errors.ts";

export const PAGE = 200;
type Items = readonly NasFileItem[];
type Page = { items: Items; total: number };
/** A list on the device. */
export type RowSource = { load: (page: number, size: number) => Promise<Page> };

type Known = {
  total?: number;
  pages: ReadonlyMap<number, Items>;
  /** Why something that is looked at isn't there. */
  failure?: string | undefined;
  /** The folder isn't there any more. */
  isGone?: boolean;
};
const NOTHING: Known = { pages: new Map() };
/** A page that keeps changing places with others is left as it is in the end. */
const MOST_READS = 5;
/** A page that couldn't be read is asked for again after this time, then after twice as much. */
const REST_MS = 1000;
const MOST_TRIES = 5;
/** Pages at once, where all are wanted, and how many of them are drawn together. */
const READ_AT_ONCE = 6;
const BATCH = 60;

const pagesAt = (from: number, to: number): number[] => {
  const first = Math.floor(from / PAGE) + 1;
  const last = Math.max(Math.ceil(to / PAGE), first);
  return Array.from({ length: last - first + 1 }, (_, at) => first + at);
};

/**
 * Entries move between pages while files come and go. A page that holds what another one has now is read again, but not
 * for ever: an entry that stands there twice is better than a page that stays empty.
 */
function withPages({ pages }: Known, fresh: ReadonlyMap<number, Page>, isSpent: (page: number) => boolean): Known {
  const paths = new Set([...fresh.values()].flatMap(({ items }) => items.map(({ path }) => path)));
  const others = [...pages].filter(
    ([at, held]) => !fresh.has(at) && (isSpent(at) || !held.some(({ path }) => paths.has(path))),
  );
  const ends = [...fresh].map(([page, { items, total }]) =>
    // An answer that says there is more, and brings nothing, never gets further.
    items.length === 0 ? Math.min(total, (page - 1) * PAGE) : total,
  );
  return {
    total: Math.min(...ends),
    pages: new Map([...others, ...[...fresh].map(([at, { items }]) => [at, items] as const)]),
  };
}

/** The rows of a list of any length. A page is asked for when its place comes into view. */
export function fileRows(source: RowSource | null) {
  const store = createStore<Known>(() => NOTHING);
  let reads = new Map<number, number>();
  let running = new Map<number, Promise<void>>();
  /** How often in a row a page couldn't be read. */
  let failed = new Map<number, number>();
  let resting = new Map<number, ReturnType<typeof setTimeout>>();
  /** Pages that show what was there before something has changed. */
  let stale = new Set<number>();
  let view = { from: 0, to: PAGE };
  /** What is chosen is being read whole. */
  let readings = 0;
  let isOver = source === null;

  const isSpent = (page: number) => (reads.get(page) ?? 0) >= MOST_READS;
  const inView = () => pagesAt(view.from, Math.min(view.to, store.getState().total ?? PAGE));
  const wake = (page: number) => {
    clearTimeout(resting.get(page));
    resting.delete(page);
  };
  /** Once may be chance; the user hears of what has failed again. */
  const tellFailures = (text = store.getState().failure) => {
    const isBad = inView().some((page) => (failed.get(page) ?? 0) > (store.getState().total === undefined ? 0 : 1));
    store.setState({ failure: isBad ? text : undefined });
  };

  const load = (page: number): void => {
    if (isOver || !source || running.has(page) || resting.has(page) || isSpent(page)) return;
    running.set(page, read(source, page, running));
  };
  const read = async (source: RowSource, page: number, own: typeof running): Promise<void> => {
    try {
      const answer = await source.load(page, PAGE);
      if (own !== running) return;
      running.delete(page);
      failed.delete(page);
      stale.delete(page);
      reads.set(page, (reads.get(page) ?? 0) + 1);
      const { failure } = store.getState();
      store.setState((now) => withPages(now, new Map([[page, answer]]), isSpent), true);
      tellFailures(failure);
      look();
    } catch (error) {
      if (own !== running) return;
      running.delete(page);
      console.warn("[files] a page of a list can't be read:", error);
      // Others have deleted the folder. What was listed of it can't be used any more.
      if (isNotFound(error)) store.setState({ ...NOTHING, isGone: true }, true);
      const times = (failed.get(page) ?? 0) + 1;
      failed.set(page, times);
      const again = () => {
        resting.delete(page);
        look();
      };
      // Without its first page the list has a place for the failure, and a button.
      const isFirst = store.getState().total === undefined;
      const rest = isFirst || times >= MOST_TRIES ? undefined : setTimeout(again, REST_MS * 2 ** (times - 1));
      resting.set(page, rest as ReturnType<typeof setTimeout>);
      tellFailures(humanizeFileError(error, t("content:files.listFailed")));
    }
  };
  const look = () => {
    const { pages } = store.getState();
    for (const page of inView()) if (!pages.has(page) || stale.has(page)) load(page);
  };
  /** What is under way counts no more. */
  const afresh = () => {
    for (const page of resting.keys()) wake(page);
    running = new Map();
    reads = new Map();
    failed = new Map();
    resting = new Map();
  };
  const all = {
    store,
    start: () => {
      isOver = source === null;
      look();
      return () => {
        isOver = true;
        afresh();
      };
    },
    /** These places are in view. */
    want: (from: number, to: number) => {
      const before = inView();
      view = { from, to };
      // Who comes back to a place asks for it once more.
      for (const page of inView()) if (!before.includes(page)) wake(page);
      tellFailures();
      look();
    },
    /** Reads all that isn't known yet, or what is missing between two places. False when something of it can't be had. */
    readAll: async (from = 0, to = Infinity): Promise<boolean> => {
      const own = running;
      const { total = 0, pages } = store.getState();
      const missing = pagesAt(from, Math.min(to + 1, total)).filter((page) => !pages.has(page));
      let isWhole = source !== null;
      readings++;
      while (missing.length > 0 && isWhole) {
        const read = new Map<number, Page>();
        const readPage = async (page: number) => {
          if (!source || own !== running) return;
          const ask = source.load.bind(source, page, PAGE);
          read.set(page, await ask().catch(ask));
        };
        isWhole = await severalAtOnce(missing.splice(0, BATCH), READ_AT_ONCE, readPage).then(
          () => own === running,
          (error: unknown) => {
            console.warn("[files] a list can't be read whole:", error);
            return false;
          },
        );
        if (own === running && read.size > 0)
          store.setState((now) => ({ ...now, ...withPages(now, read, isSpent) }), true);
      }
      readings--;
      return isWhole;
    },
    /** Where these stand in the list, wherever that is; empty when they aren't in it. */
    find: async (paths: readonly string[]): Promise<{ at: number; item: NasFileItem }[]> => {
      const wanted = new Set(paths);
      const look = () => {
        // What is in view and couldn't be read anew shows what may have gone.
        const old = inView().filter((page) => stale.has(page));
        return [...store.getState().pages].flatMap(([page, items]) =>
          items.flatMap((item, at) =>
            wanted.has(item.path) && !old.includes(page) ? [{ at: (page - 1) * PAGE + at, item }] : [],
          ),
        );
      };
      // What is listed may just be read anew, and once more before that has ended.
      while (running.size > 0) await Promise.all(running.values());
      const found = look();
      if (found.length === wanted.size || !(await all.readAll())) return found;
      return look();
    },
    /** Shows what has changed, without emptying what is in view meanwhile. */
    reload: () => {
      afresh();
      const shown = pagesAt(view.from, view.to);
      stale = new Set(shown);
      store.setState(({ total, pages }) => {
        const kept = new Map([...pages].filter(([page]) => shown.includes(page)));
        return total === undefined ? { pages: kept } : { total, pages: kept };
      }, true);
      for (const page of shown) load(page);
    },
    /** Looks whether others have changed what is in view. What is as it was isn't drawn anew. */
    follow: async (): Promise<void> => {
      // What is just being read may be older than the news.
      while (running.size > 0) await Promise.all(running.values());
      const before = store.getState();
      if (isOver || !source || readings > 0) return;
      if (before.total === undefined || before.failure !== undefined) return all.reload();
      const own = running;
      const isStill = () => own === running && !isOver && readings === 0 && store.getState() === before;
      const shown = inView();
      const answers = await Promise.all(shown.map((page) => source.load(page, PAGE))).catch((error: unknown) => {
        console.warn("[files] a list can't be looked at again:", error);
        // Only that it has gone is news. A device that can't be asked now is asked again.
        if (isStill() && isNotFound(error)) all.reload();
      });
      if (!answers || !isStill()) return;
      reads = new Map();
      const isSame = ({ items, total }: Page, at: number) =>
        total === before.total && JSON.stringify(items) === JSON.stringify(before.pages.get(shown[at]!));
      if (answers.every(isSame)) {
        // What lies beyond the view is looked at when it comes into it.
        stale = new Set([...before.pages.keys()].filter((page) => !shown.includes(page)));
        return;
      }
      stale = new Set();
      const fresh = new Map(answers.map((answer, at) => [shown[at]!, answer]));
      store.setState(withPages(NOTHING, fresh, isSpent), true);
      look();
    },
    patch: (change: (item: NasFileItem) => NasFileItem) =>
      store.setState(({ pages }) => ({ pages: new Map([...pages].map(([page, items]) => [page, items.map(change)])) })),
  };
  return all;
}

export function useFileRows(source: RowSource | null) {
  const rows = useMemo(() => fileRows(source), [source]);
  useEffect(() => rows.start(), [rows]);
  const { total, pages, failure, isGone = false } = useStore(rows.store);
  return useMemo(
    () => ({
      ...rows,
      total,
      failure,
      isGone,
      /** How many of them are known. */
      known: [...pages.values()].reduce((sum, items) => sum + items.length, 0),
      rowAt: (index: number): NasFileItem | undefined => pages.get(Math.floor(index / PAGE) + 1)?.[index % PAGE],
      /** -1 where it isn't known. */
      indexOf: (path: string): number => {
        for (const [page, items] of pages) {
          const at = items.findIndex((item) => item.path === path);
          if (at >= 0) return (page - 1) * PAGE + at;
        }
        return -1;
      },
      loaded: () => [...pages].toSorted(([one], [other]) => one - other).flatMap(([, items]) => items),
    }),
    [rows, total, pages, failure, isGone],
  );
}
