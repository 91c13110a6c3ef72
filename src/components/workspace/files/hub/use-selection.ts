import { useEffect, useLayoutEffect, useReducer, useState } from "react";
import { FileSelection, type Listed } from "./file-selection.ts";

/** What is chosen in the list in view, and all that can be done with it. `list` is another one only when it has changed. */
export function useFileSelection(list: Listed) {
  const [own] = useState(() => new FileSelection());
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  useEffect(() => own.onChanged(drawAgain), [own]);
  useLayoutEffect(() => own.see(list));
  const now = own.of(list);
  const { choose, move, band, all, keep, arrived, changed } = own;
  return {
    ...now,
    choose,
    move,
    band,
    all,
    arrived,
    changed,
    /** Both are about what was chosen when this was handed out. */
    clear: () => own.clear(now.selected),
    keep: () => keep(now.selected),
  };
}
