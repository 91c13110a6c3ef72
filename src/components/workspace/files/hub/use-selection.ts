import { useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";

export type Selected = ReadonlyMap<string, NasFileItem>;
const NONE: Selected = new Map();

type Rows = { rowAt: (index: number) => NasFileItem | undefined; total: number };
type State = {
  selected: Selected;
  /** Where a range begins, and where the keyboard is. */
  anchor: number;
  focus: number;
  /** The keyboard is at a place that the device hasn't told yet. */
  isAwaited: boolean;
};

/** What is chosen in a list, as file managers do it. Only what is known of the list can be chosen. */
export function useListSelection({ rowAt, total }: Rows) {
  const [state, setState] = useState<State>({ selected: NONE, anchor: 0, focus: 0, isAwaited: false });
  const { selected, anchor, focus } = state;
  const awaited = state.isAwaited ? rowAt(focus) : undefined;
  if (awaited) setState({ ...state, selected: new Map([[awaited.path, awaited]]), isAwaited: false });

  const between = (one: number, other: number): [string, NasFileItem][] => {
    const found: [string, NasFileItem][] = [];
    for (let index = Math.min(one, other); index <= Math.max(one, other); index++) {
      const item = rowAt(index);
      if (item) found.push([item.path, item]);
    }
    return found;
  };
  return {
    selected,
    focus,
    choose: (index: number, { range = false, toggle = false } = {}) => {
      const item = rowAt(index);
      if (range) {
        const next = new Map([...(toggle ? selected : NONE), ...between(anchor, index)]);
        return setState({ selected: next, anchor, focus: index, isAwaited: false });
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
    all: () => setState({ ...state, selected: new Map(between(0, total - 1)), isAwaited: false }),
    clear: () => setState({ ...state, selected: NONE, isAwaited: false }),
    /** Another list is shown. */
    restart: () => setState({ selected: NONE, anchor: 0, focus: 0, isAwaited: false }),
  };
}
