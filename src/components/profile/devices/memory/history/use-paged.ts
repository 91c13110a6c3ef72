import { useEffect, useEffectEvent, useReducer, useRef } from "react";
import type { Page, Place } from "#src/stores/portable-memory/read-pages.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";

type Paged<Item> = {
  items: readonly Item[];
  loading: boolean;
  exhausted: boolean;
  failed: boolean;
  /** Programs of the whole day. */
  apps?: readonly string[] | undefined;
  /** Where the next page begins; undefined for the first. */
  place: Place;
};

/** A list that a day is read into, page by page, the newest first. It never holds more than `max` rows. */
export function usePaged<Item extends { id: number }>(read: (place: Place) => Promise<Page<Item>>, max: number) {
  const [state, change] = useReducer((before: Paged<Item>, next: Partial<Paged<Item>>) => ({ ...before, ...next }), {
    items: [],
    loading: true,
    exhausted: false,
    failed: false,
    place: undefined,
  });
  const busy = useRef(false);
  const isThere = useIsThere();

  const onRead = async (work: () => Promise<Partial<Paged<Item>>>, failure: Partial<Paged<Item>>) => {
    if (busy.current) return;
    busy.current = true;
    const next = await work().catch(() => failure);
    busy.current = false;
    if (isThere()) change(next);
  };
  const placeAfter = ({ nextCursor, version }: Page<Item>): Place =>
    nextCursor === null ? undefined : { cursor: nextCursor, version };

  const loadMore = () => {
    if (busy.current) return;
    change({ loading: true, failed: false });
    void onRead(
      async () => {
        const page = await read(state.place);
        const known = new Set(state.items.map(({ id }) => id));
        const items = [...state.items, ...page.items.filter(({ id }) => !known.has(id))].slice(0, max);
        const place = placeAfter(page);
        return { items, place, apps: page.apps, exhausted: !place || items.length >= max, loading: false };
      },
      { loading: false, failed: true },
    );
  };

  /** Brings what is new to the top, and leaves the rest where it is. */
  const refreshHead = () =>
    void onRead(async () => {
      const page = await read(undefined);
      const oldest = page.items.at(-1);
      const isKnown = oldest !== undefined && state.items.some(({ id }) => id === oldest.id);
      const goesOn = isKnown && page.nextCursor !== null;
      const older = goesOn ? state.items.filter(({ id }) => id < oldest.id) : [];
      const items = [...page.items, ...older].slice(0, max);
      const place = goesOn ? (state.place ?? (state.exhausted ? undefined : placeAfter(page))) : placeAfter(page);
      return { items, place, apps: page.apps, failed: false, exhausted: !place || items.length >= max };
    }, {});

  const removeItems = (...ids: number[]) => {
    const items = state.items.filter(({ id }) => !ids.includes(id));
    change({ items, exhausted: !state.place || items.length >= max });
  };

  const onBegin = useEffectEvent(loadMore);
  useEffect(() => onBegin(), []);
  return { ...state, loadMore, refreshHead, removeItems };
}
