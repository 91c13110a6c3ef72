import { useEffect, useMemo } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { NasFileItem } from "#shared/device-files.ts";
import { t } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";

const PAGE = 200;
type Items = readonly NasFileItem[];
type Page = { items: Items; total: number };
/** A list on the device. */
export type RowSource = { load: (page: number, size: number) => Promise<Page> };

type Known = { total?: number; pages: ReadonlyMap<number, Items>; failure?: string };
const NOTHING: Known = { pages: new Map() };
/** A page that keeps changing places with others is left as it is in the end. */
const MOST_READS = 5;

const pagesAt = (from: number, to: number): number[] => {
  const first = Math.floor(from / PAGE) + 1;
  const last = Math.max(Math.ceil(to / PAGE), first);
  return Array.from({ length: last - first + 1 }, (_, at) => first + at);
};

/** Entries move between pages while files come and go. A page that holds what another one has now is read again. */
function withPage({ pages }: Known, page: number, { items, total }: Page): Known {
  const fresh = new Set(items.map(({ path }) => path));
  const others = [...pages].filter(([at, held]) => at !== page && !held.some(({ path }) => fresh.has(path)));
  const before = (page - 1) * PAGE;
  // An answer that says there is more, and brings nothing, never gets further.
  const end = items.length === 0 ? Math.min(total, before) : total;
  return { total: end, pages: new Map([...others, [page, items]]) };
}

/** The rows of a list of any length. A page is asked for when its place comes into view. */
export function fileRows(source: RowSource | null) {
  const store = createStore<Known>(() => NOTHING);
  let reads = new Map<number, number>();
  let running = new Set<number>();
  let view = { from: 0, to: PAGE };
  let isOver = source === null;

  const load = async (page: number): Promise<void> => {
    if (isOver || !source || running.has(page) || (reads.get(page) ?? 0) >= MOST_READS) return;
    const own = running.add(page);
    reads.set(page, (reads.get(page) ?? 0) + 1);
    try {
      const answer = await source.load(page, PAGE);
      if (own !== running) return;
      running.delete(page);
      store.setState((now) => withPage(now, page, answer), true);
      look();
    } catch (error) {
      if (own !== running) return;
      running.delete(page);
      console.warn("[files] a page of a list can't be read:", error);
      store.setState({ failure: humanizeFileError(error, t("content:files.listFailed")) });
    }
  };
  const look = () => {
    const { pages, failure, total = PAGE } = store.getState();
    if (failure !== undefined) return;
    for (const page of pagesAt(view.from, Math.min(view.to, total))) if (!pages.has(page)) void load(page);
  };
  /** What is under way counts no more. */
  const afresh = () => {
    running = new Set();
    reads = new Map();
  };
  return {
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
      view = { from, to };
      look();
    },
    /** Shows what has changed, without emptying what is in view meanwhile. */
    reload: () => {
      afresh();
      const inView = pagesAt(view.from, view.to);
      store.setState(({ total, pages }) => {
        const kept = new Map([...pages].filter(([page]) => inView.includes(page)));
        return total === undefined ? { pages: kept } : { total, pages: kept };
      }, true);
      for (const page of inView) void load(page);
    },
    patch: (change: (item: NasFileItem) => NasFileItem) =>
      store.setState(({ pages }) => ({ pages: new Map([...pages].map(([page, items]) => [page, items.map(change)])) })),
  };
}

export function useFileRows(source: RowSource | null) {
  const rows = useMemo(() => fileRows(source), [source]);
  useEffect(() => rows.start(), [rows]);
  const { total, pages, failure } = useStore(rows.store);
  return useMemo(
    () => ({
      ...rows,
      total,
      failure,
      rowAt: (index: number): NasFileItem | undefined => pages.get(Math.floor(index / PAGE) + 1)?.[index % PAGE],
      /** -1 where it isn't known. */
      indexOf: (path: string): number => {
        for (const [page, items] of pages) {
          const at = items.findIndex((item) => item.path === path);
          if (at >= 0) return (page - 1) * PAGE + at;
        }
        return -1;
      },
      loaded: [...pages].toSorted(([one], [other]) => one - other).flatMap(([, items]) => items),
    }),
    [rows, total, pages, failure],
  );
}
