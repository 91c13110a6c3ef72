import type { NasFileItem } from "#shared/device-files.ts";
import { selectionKeyOf, type TreeSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { dirnameTaskPath, pathName } from "#src/utils/device-files/paths.ts";
import { folderItem, type NodeRow, selectionOfRow } from "../library/tree/rows.ts";

export const itemOf = ({ item, path, isDir }: TreeSelection): NasFileItem => {
  const made = folderItem(path, pathName(path));
  return item ?? { ...made, is_dir: isDir };
};

/**
 * What an action of the row is done with: all that is chosen when the row is among it, else the row alone. What lies in a
 * chosen folder goes with it, and isn't named again.
 */
export function groupOfRow(row: NodeRow): NasFileItem[] {
  const { selection, checking } = useContextTreeStore.getState();
  const own = selectionOfRow(row);
  if (!checking || !selection.has(selectionKeyOf(own))) return [itemOf(own)];
  return topLevel([...selection.values()]).map(itemOf);
}

export function topLevel(chosen: readonly TreeSelection[]): TreeSelection[] {
  const folders = new Set(chosen.filter(({ isDir }) => isDir).map(({ path }) => path));
  const isInside = (path: string): boolean => {
    for (let at = dirnameTaskPath(path); at !== "/"; at = dirnameTaskPath(at)) if (folders.has(at)) return true;
    return false;
  };
  return chosen.filter(({ path }) => !isInside(path));
}
