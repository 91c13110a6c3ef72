import { useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";

export type Selected = ReadonlyMap<string, NasFileItem>;
const NONE: Selected = new Map();

type Rows = {
  rowAt: (index: number) => NasFileItem | undefined;
  total: number;
  /** How many rows are known, where the device hasn't told all of them. */
  known?: number;
  /** Reads the others. */
  readAll?: () => Promise<boolean>;
};
type State = {
  selected: Selected;
  /** Where a range begins, and where the keyboard is. */
  anchor: number;
  focus: number;
  /** The keyboard is at a place that the device hasn't told yet. */
  isAwaited: boolean;
  /** All are chosen, also those that the device tells from now on: so many are known. */
  allOf?: number | undefined;
  /** The list in which all that is chosen was last seen. */
  seenIn?: Rows["rowAt"] | undefined;
};

/** What is chosen in a list, as file managers do it. */
export function useListSelection({ rowAt, total, known = total, readAll }: Rows) {
  const [state, setState] = useState<State>({ selected: NONE, anchor: 0, focus: 0, isAwaited: false });
  const { selected, anchor, focus } = state;
  const between = (one: number, other: number): [string, NasFileItem][] => {
    const found: [string, NasFileItem][] = [];
    for (let index = Math.min(one, other); index <= Math.max(one, other); index++) {
      const item = rowAt(index);
      if (item) found.push([item.path, item]);
    }
    return found;
  };
  if (state.isAwaited && rowAt(focus))
    setState({ ...state, selected: new Map(between(anchor, focus)), isAwaited: false });
  else if (state.allOf !== undefined && state.allOf < known)
    setState({ ...state, selected: new Map(between(0, total - 1)), allOf: known });
  else if (selected.size > 0 && known === total && state.seenIn !== rowAt) {
    // What has gone from the list can't be chosen any more.
    const there = new Map(between(0, total - 1));
    const left = [...selected.keys()].filter((path) => there.has(path));
    const isWhole = left.length === selected.size;
    setState({
      ...state,
      selected: isWhole ? selected : new Map(left.map((path) => [path, there.get(path)!])),
      seenIn: rowAt,
    });
  }
  return {
    selected,
    focus,
    isAwaited: state.isAwaited,
    choose: (index: number, { range = false, toggle = false } = {}) => {
      const item = rowAt(index);
      if (range) {
        const next = new Map([...(toggle ? selected : NONE), ...between(anchor, index)]);
        return setState({ selected: next, anchor, focus: index, isAwaited: !item && !toggle });
      }
      const next = new Map(toggle ? selected : NONE);
      if (item && !(toggle && next.delete(item.path))) next.set(item.path, item);
      setState({ selected: next, anchor: index, focus: index, isAwaited: !item && !toggle });
    },
    /** What a band touches, with what was chosen before it. */
    band: (before: Selected, places: readonly number[]) => {
      const touched = places.flatMap((index) => rowAt(index) ?? []);
      const last = places.at(-1) ?? focus;
      const next = new Map([...before, ...touched.map((item) => [item.path, item] as const)]);
      setState({ selected: next, anchor: last, focus: last, isAwaited: false });
    },
    all: () => {
      const all = new Map(between(0, total - 1));
      setState({ ...state, selected: all, isAwaited: false, allOf: readAll && known });
      // What comes into the list later isn't meant.
      void readAll?.().then(() => setState((now) => ({ ...now, allOf: undefined })));
    },
    /** Chooses what the user hasn't pointed at, unless something else is chosen by now. */
    offer: (found: readonly { at: number; item: NasFileItem }[]) =>
      setState((now) => {
        const [first] = found;
        if (!first || now.selected.size > 0) return now;
        const next = new Map(found.map(({ item }) => [item.path, item]));
        return { selected: next, anchor: first.at, focus: first.at, isAwaited: false };
      }),
    clear: () => setState({ ...state, selected: NONE, isAwaited: false, allOf: undefined }),
    /** Another list is shown. */
    restart: () => setState({ selected: NONE, anchor: 0, focus: 0, isAwaited: false }),
  };
}
