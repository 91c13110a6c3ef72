import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { ownLife } from "#src/utils/session/index.ts";
import type { MediaSequence } from "./media-sequence.ts";

/** Where the item in view is looked for when a list has been read anew: as far to both sides. */
const FAR = 200;
const NEAR = 4;

type At = { place: number; item: MediaItem | undefined };

/**
 * Where the reader is in a list that may grow, shrink, or not be known everywhere. What is in view stays there, also while
 * the list doesn't know its place any more.
 */
export function usePlace(sequence: MediaSequence, initialPlace: number, onEmpty: () => void) {
  const [at, setAt] = useState<At>(() => ({ place: initialPlace, item: sequence.item(initialPlace) }));
  const [removed, setRemoved] = useState<ReadonlySet<string>>(new Set());
  /** It was looked for in this list, as far as it may have moved. */
  const [searched, setSearched] = useState<{ sequence?: MediaSequence }>({});
  const knownPlace = ({ item }: At) => (item ? sequence.placeOf(item.path) : -1);
  const placeIn = (now: At): number => {
    const known = knownPlace(now);
    return known >= 0 ? known : Math.max(0, Math.min(now.place, sequence.total - 1));
  };
  const place = placeIn(at);
  const isLost = at.item !== undefined && knownPlace(at) < 0 && !removed.has(at.item.path);
  const isSought = isLost && searched.sequence !== sequence;
  const item = isSought ? at.item : sequence.item(place);
  // Should it go, too, the next one is found from where it was at last.
  if (item && !isSought && (item.path !== at.item?.path || place !== at.place)) setAt({ place, item });

  const named = (next: number): At => ({ place: next, item: sequence.item(next) });
  const goTo = (next: number) => setAt(named(next));
  const find = (from: number, by: number, gone = removed): number | undefined => {
    for (let next = from; next >= 0 && next < sequence.total; next += by)
      if (!gone.has(sequence.item(next)?.path ?? "")) return next;
    return undefined;
  };
  // A held key steps again before the view has followed.
  const step = (by: number) => setAt((now) => named(find(placeIn(now) + by, by) ?? placeIn(now)));

  const isMissing = item === undefined && sequence.total > 0;
  useEffect(() => {
    if (!isMissing && !isSought) return undefined;
    const { isOver, end } = ownLife();
    const reach = isSought ? FAR : NEAR;
    const around = Array.from({ length: 2 * reach + 1 }, (_, near) => place - reach + near);
    const load = async () => {
      await sequence.load(around.filter((other) => other >= 0 && other < sequence.total));
      if (!isOver()) setSearched({ sequence });
    };
    load().catch((error: unknown) => console.warn("[photos] a picture of the list can't be had", error));
    return end;
  }, [isMissing, isSought, place, sequence]);

  const removeNow = (path: string) => {
    const gone = new Set(removed).add(path);
    setRemoved(gone);
    if (item?.path !== path) return;
    // Where the list has dropped it already, the next one stands in its place.
    const after = sequence.placeOf(path) < 0 ? place : place + 1;
    const next = find(after, 1, gone) ?? find(place - 1, -1, gone);
    if (next === undefined) onEmpty();
    else goTo(next);
  };
  const latest = useRef(removeNow);
  useLayoutEffect(() => {
    latest.current = removeNow;
  });
  /** The user may have gone on while the device was at it. */
  const remove = (path: string) => latest.current(path);
  return { place, item, step, goTo, remove };
}
