import { useMemo } from "react";
import { selectionKeyOf, type TreeSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { type NodeRow, selectionOfRow, type TreeRow } from "../tree/rows.ts";

const everything = () => true;
const isActionable = (row: TreeRow): row is NodeRow => row.kind === "node" && !row.isRoot && !row.fixed;

/** Choosing entries of the tree by their boxes. "All" are those that are listed. */
export function useContextMultiSelect(
  rows: readonly TreeRow[],
  isAllowed: (selection: TreeSelection) => boolean = everything,
) {
  const enabled = useContextTreeStore((state) => state.checkboxes);
  const selection = useContextTreeStore((state) => state.selection);
  const candidates = useMemo(
    () => (enabled ? rows.filter(isActionable).map(selectionOfRow).filter(isAllowed) : []),
    [enabled, rows, isAllowed],
  );
  const tree = () => useContextTreeStore.getState();
  const allChecked = candidates.length > 0 && candidates.every((one) => selection.has(selectionKeyOf(one)));
  return {
    enabled,
    candidates,
    allChecked,
    selectedItems: [...selection.values()].filter(isAllowed),
    start: () => tree().startChecking(isAllowed),
    stop: () => tree().clearChecked(),
    toggle: (row: TreeRow) => {
      if (isActionable(row) && isAllowed(selectionOfRow(row))) tree().setChecked(selectionOfRow(row));
    },
    toggleAll: () => tree().toggleCheckedBatch(candidates, allChecked),
  };
}
