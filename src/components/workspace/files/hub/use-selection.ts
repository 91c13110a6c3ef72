import { useRef, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";

export type Selected = ReadonlyMap<string, NasFileItem>;
const NONE: Selected = new Map();

type Rows = {
  rowAt: (index: number) => NasFileItem | undefined;
  total: number;
  /** How many rows are known, where the device hasn't told all of them. */
  known?: number;
  /** Reads what isn't known between two places. */
  readAll?: (from: number, to: number) => Promise<boolean>;
};
type State = {
  selected: Selected;
  /** Where a range begins, and where the keyboard is. */
  anchor: number;
  focus: number;
  /** Places that are chosen beside others, some of which the device hasn't told yet. It won't once this is over. */
  coming?: { places: readonly number[]; beside: Selected; seenIn: Rows["rowAt"]; isOver?: true } | undefined;
  /** Some of it couldn't be had. */
  isCut?: boolean;
  /** The list in which all that is chosen was last seen. */
  seenIn?: Rows["rowAt"] | undefined;
};

/** More is chosen than is known. A single row that isn't known yet is in view, and comes by itself. */
const isPartly = ({ coming }: State): boolean => coming !== undefined && coming.places.length > 1;

const range = (one: number, other: number): number[] =>
  Array.from({ length: Math.abs(other - one) + 1 }, (_, at) => Math.min(one, other) + at);

/** What is chosen in a list, as file managers do it. */
export function useListSelection({ rowAt, total, known = total, readAll }: Rows) {
  const [state, setState] = useState<State>({ selected: NONE, anchor: 0, focus: 0 });
  const { selected, anchor, focus, coming } = state;
  const at = (places: readonly number[]): [string, NasFileItem][] =>
    places.flatMap((place) => {
      const item = rowAt(place);
      return item ? [[item.path, item]] : [];
    });
  if (coming && (coming.isOver || coming.seenIn !== rowAt)) {
    const found = at(coming.places);
    const isWhole = found.length === coming.places.length;
    setState({
      ...state,
      selected: new Map([...coming.beside, ...found]),
      coming: isWhole || coming.isOver ? undefined : { ...coming, seenIn: rowAt },
      isCut: !isWhole,
    });
  } else if (!coming && selected.size > 0 && known === total && state.seenIn !== rowAt) {
    // What has gone from the list can't be chosen any more.
    const there = new Map(at([...Array(total).keys()]));
    const left = [...selected.keys()].filter((path) => there.has(path));
    const isWhole = left.length === selected.size;
    setState({
      ...state,
      selected: isWhole ? selected : new Map(left.map((path) => [path, there.get(path)!])),
      seenIn: rowAt,
    });
  }

  const wanted = useRef<() => Promise<unknown>>(undefined);
  /** One stretch after the other, and only the last of those that were chosen meanwhile. */
  const read = async (work: () => Promise<unknown>) => {
    const isReading = wanted.current !== undefined;
    wanted.current = work;
    if (isReading) return;
    let done: unknown;
    while (done !== wanted.current) {
      const now = wanted.current;
      await now?.();
      done = now;
    }
    wanted.current = undefined;
    setState((now) => (now.coming && isPartly(now) ? { ...now, coming: { ...now.coming, isOver: true } } : now));
  };
  /** Chooses what stands at these places beside others, also what the device has yet to tell. */
  const reach = (places: readonly number[], to: { anchor: number; focus: number }, beside = NONE) => {
    const found = at(places);
    const isWhole = found.length === places.length;
    setState({
      ...to,
      selected: new Map([...beside, ...found]),
      coming: isWhole ? undefined : { places, beside, seenIn: rowAt },
    });
    if (!isWhole && places.length > 1 && readAll) void read(() => readAll(places[0] ?? 0, places.at(-1) ?? 0));
  };
  return {
    selected,
    // The last ones may have gone.
    focus: Math.max(Math.min(focus, total - 1), 0),
    isAwaited: coming !== undefined,
    /** Nothing must be done with a part of what is chosen. */
    isPartly: isPartly(state),
    isCut: state.isCut ?? false,
    choose: (index: number, { range: isRange = false, toggle = false } = {}) => {
      if (isRange) return reach(range(anchor, index), { anchor, focus: index }, toggle ? selected : NONE);
      if (!toggle) return reach([index], { anchor: index, focus: index });
      const item = rowAt(index);
      const next = new Map(selected);
      if (item && !next.delete(item.path)) next.set(item.path, item);
      setState({ selected: next, anchor: index, focus: index });
    },
    /** What a band touches, with what was chosen before it. */
    band: (before: Selected, places: readonly number[]) => {
      const last = places.at(-1) ?? focus;
      reach(places, { anchor: last, focus: last }, before);
    },
    all: () => reach([...Array(total).keys()], { anchor, focus }),
    /** Chooses what the user hasn't pointed at, unless something else is chosen by now. */
    offer: (found: readonly { at: number; item: NasFileItem }[]) =>
      setState((now) => {
        const [first] = found;
        if (!first || now.selected.size > 0) return now;
        const next = new Map(found.map(({ item }) => [item.path, item]));
        return { selected: next, anchor: first.at, focus: first.at };
      }),
    /** What was chosen when this was handed out. What the user has chosen since stays, as when a long copy ends. */
    clear: () =>
      setState((now) => (now.selected === selected ? { selected: NONE, anchor: now.anchor, focus: now.focus } : now)),
    /** Another list is shown. */
    restart: () => setState({ selected: NONE, anchor: 0, focus: 0 }),
  };
}
