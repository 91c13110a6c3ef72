import { useEffect, useEffectEvent, useRef, useState } from "react";
import { InTurn } from "#shared/in-turn.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import type { Page, Place } from "#src/stores/portable-memory/read-pages.ts";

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
  const [state, setState] = useState<Paged<Item>>({
    items: [],
    loading: true,
    exhausted: false,
    failed: false,
    place: undefined,
  });
  /** The same as it is by now: rows are deleted while others are read. */
  const held = useRef(state);
  const deleted = useRef(new Set<number>());
  const version = useRef("");
  const [turns] = useState(() => new InTurn());
  const isMoreComing = useRef(false);
  const isThere = useIsThere();
  const change = (next: Partial<Paged<Item>>) => {
    held.current = { ...held.current, ...next };
    setState(held.current);
  };

  /** One reading after the other, each from where the one before has ended. */
  const onRead = (from: () => Place, take: (page: Page<Item>) => Partial<Paged<Item>>, failure: Partial<Paged<Item>>) =>
    turns.run("", async () => {
      if (!isThere()) return;
      const page = await read(from()).catch(() => undefined);
      if (!isThere()) return;
      version.current = page?.version ?? version.current;
      // What was read before a deletion still has the deleted rows.
      change(page ? take({ ...page, items: page.items.filter(({ id }) => !deleted.current.has(id)) }) : failure);
    });
  const placeAfter = ({ nextCursor, version }: Page<Item>): Place =>
    nextCursor === null ? undefined : { cursor: nextCursor, version };

  const loadMore = () => {
    if (isMoreComing.current) return;
    isMoreComing.current = true;
    change({ loading: true, failed: false });
    void onRead(
      () => held.current.place,
      (page) => {
        const known = new Set(held.current.items.map(({ id }) => id));
        const items = [...held.current.items, ...page.items.filter(({ id }) => !known.has(id))].slice(0, max);
        const place = placeAfter(page);
        return { items, place, apps: page.apps, exhausted: !place || items.length >= max, loading: false };
      },
      { loading: false, failed: true },
    ).then(() => (isMoreComing.current = false));
  };

  /** Shows what is there now, from the top or from the first row before this number on, and leaves the rest where it is. */
  const refresh = (before = Infinity) =>
    void onRead(
      () => (before === Infinity ? undefined : { cursor: before, version: version.current }),
      (page) => {
        const now = held.current;
        const newer = now.items.filter(({ id }) => id >= before);
        const oldest = page.items.at(-1);
        const isKnown = oldest !== undefined && now.items.some(({ id }) => id === oldest.id);
        const goesOn = isKnown && page.nextCursor !== null;
        const older = goesOn ? now.items.filter(({ id }) => id < oldest.id) : [];
        const items = [...newer, ...page.items, ...older].slice(0, max);
        const place = goesOn ? (now.place ?? (now.exhausted ? undefined : placeAfter(page))) : placeAfter(page);
        return { items, place, apps: page.apps, failed: false, exhausted: !place || items.length >= max };
      },
      {},
    );

  const removeItems = (...ids: number[]) => {
    for (const id of ids) deleted.current.add(id);
    const { items: before, place } = held.current;
    const items = before.filter(({ id }) => !ids.includes(id));
    change({ items, exhausted: !place || items.length >= max });
  };

  const onBegin = useEffectEvent(loadMore);
  useEffect(() => onBegin(), []);
  return { ...state, loadMore, refresh, removeItems };
}
