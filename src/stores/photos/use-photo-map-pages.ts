import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { newestQuestion } from "#src/utils/session/index.ts";

const ANOTHER_TRY_MS = 3000;
/** What comes by itself is drawn once it has grown by this part. Drawing each page of a long list would stop the window. */
const STEP = 1 / 4;

type Page<Item> = { items: readonly Item[]; total: number };
export type LoadPage<Item> = (page: number, size: number) => Promise<Page<Item>>;

type PagesInput<Item> = {
  load: LoadPage<Item>;
  pageSize: number;
  refreshKey: number;
  keyOf: (item: Item) => string;
  /** All pages come by themselves: who looks through the list or chooses all of it means the whole. */
  readsOn?: boolean;
};
type Listed<Item> = Page<Item> & {
  loading: boolean;
  /** What was listed is read once more, from the beginning. */
  isReading: boolean;
  loadingMore: boolean;
  hasMore: boolean;
  /** Nothing was left when it was last read. It stays so while it is read again. */
  isWhole: boolean;
  error?: unknown;
};

/**
 * A list of the map that comes page by page. With another way to the device or another `refreshKey` all that was listed is read
 * again and stays until then, so that nobody is thrown back to its beginning. Another list needs a component of its own.
 */
export function usePhotoMapPages<Item>({ load, pageSize, refreshKey, keyOf, readsOn = false }: PagesInput<Item>) {
  const [listed, setListed] = useState<Listed<Item>>({
    items: [],
    total: 0,
    loading: true,
    isReading: true,
    loadingMore: false,
    hasMore: false,
    isWhole: false,
  });
  const [readings] = useState(newestQuestion);
  const run = useRef({
    nextPage: 2,
    isContinuing: false,
    /** So many were removed since the list was read, and which ones since the last reading began. */
    gone: 0,
    removed: new Set<string>(),
    /** All that was read, by its key. What comes once more, as lists move on between their pages, keeps its place. */
    rows: new Map<string, Item>(),
  });
  // Another function for the same keys is no reason to read anything.
  const key = useRef(keyOf);
  useLayoutEffect(() => {
    key.current = keyOf;
  });
  const [change] = useState(() => (part: Partial<Listed<Item>>) => setListed((before) => ({ ...before, ...part })));

  useEffect(() => {
    const { current } = run;
    const pages = current.nextPage - 1;
    Object.assign(current, { isContinuing: false, removed: new Set() });
    const begin = async (isNewest: () => boolean) => {
      setListed((before) => ({
        ...before,
        // An empty list that is only looked at again stays as it is.
        loading: refreshKey >= 0 && (before.loading || (!before.items.length && before.error !== undefined)),
        isReading: true,
        loadingMore: false,
        hasMore: false,
      }));
      try {
        const rows = new Map<string, Item>();
        let total = Infinity;
        for (let page = 1; page <= pages && (page - 1) * pageSize < total;) {
          const before = current.gone;
          const answer = await load(page, pageSize);
          if (!isNewest()) return;
          for (const item of answer.items) rows.set(key.current(item), item);
          ({ total } = answer);
          // What is deleted meanwhile moves the rest forward, into pages that were read already.
          const gone = current.gone - before;
          page = gone ? Math.max(1, page - Math.ceil(gone / pageSize)) : page + 1;
        }
        // It was there when its page was read.
        for (const one of current.removed) rows.delete(one);
        const hasMore = pages * pageSize < total;
        Object.assign(current, { rows, gone: 0 });
        const items = [...rows.values()];
        setListed({
          items,
          total,
          loading: false,
          isReading: false,
          loadingMore: false,
          hasMore,
          isWhole: !hasMore,
        });
      } catch (error) {
        if (!isNewest()) return;
        // What was listed before goes on from there.
        const over = { loading: false, isReading: false, error };
        setListed((before) => ({ ...before, ...over, hasMore: pages * pageSize < before.total }));
      }
    };
    void readings.ask(begin);
    return readings.drop;
  }, [load, pageSize, refreshKey, readings]);

  const { hasMore } = listed;
  const loadMore = useCallback(async () => {
    const { current } = run;
    if (current.isContinuing || !hasMore) return;
    const isNewest = readings.still();
    Object.assign(current, { isContinuing: true, removed: new Set() });
    change({ loadingMore: true });
    const { rows } = current;
    const enough = readsOn ? rows.size * (1 + STEP) : 0;
    let latest: Partial<Listed<Item>> = {};
    try {
      do {
        // What was deleted has moved the rest forward, into pages that were read already.
        const { gone } = current;
        const page = Math.max(1, current.nextPage - Math.ceil(gone / pageSize));
        const { items, total } = await load(page, pageSize);
        if (!isNewest()) return;
        const isMoved = current.gone > gone;
        Object.assign(current, { nextPage: isMoved ? page : page + 1, gone: current.gone - gone });
        for (const item of items) if (!current.removed.has(key.current(item))) rows.set(key.current(item), item);
        const isLast = !isMoved && (items.length === 0 || page * pageSize >= total);
        latest = { total, hasMore: !isLast, isWhole: isLast, error: undefined };
      } while (latest.hasMore && rows.size < enough);
    } catch (error) {
      if (!isNewest()) return;
      latest = { ...latest, error };
    }
    current.isContinuing = false;
    // What a failure has left as it was isn't drawn anew.
    if (latest.total !== undefined) latest.items = [...rows.values()];
    change({ ...latest, loadingMore: false });
  }, [load, pageSize, hasMore, readsOn, change, readings]);

  useEffect(() => {
    if (!readsOn || !listed.hasMore || listed.loadingMore) return undefined;
    const timer = setTimeout(() => void loadMore(), listed.error === undefined ? 0 : ANOTHER_TRY_MS);
    return () => clearTimeout(timer);
  }, [readsOn, listed, loadMore]);

  return {
    ...listed,
    loadMore,
    removeItems: (keys: readonly string[]) => {
      const { current } = run;
      for (const one of keys) current.removed.add(one);
      // Other windows tell all that goes, wherever it was taken.
      const gone = keys.filter((one) => current.rows.delete(one)).length;
      if (!gone) return;
      current.gone += gone;
      const items = [...current.rows.values()];
      setListed((before) => ({ ...before, items, total: Math.max(before.total - gone, 0) }));
    },
  };
}
