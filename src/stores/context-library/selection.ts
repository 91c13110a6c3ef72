import type { NasFileItem } from "#shared/device-files.ts";
import { findRootForPath, isRootPath, type TreeRoot } from "#src/services/device-files/roots.ts";
import {
  dirnameTaskPath,
  joinDevicePath,
  normalizeTaskPath,
  pathName,
  stripRoot,
} from "#src/utils/device-files/paths.ts";
import type { TreePage } from "./tree-page.ts";

/** One entry of the tree. The same path may stand below two roots. */
export type TreeSelection = { path: string; isDir: boolean; rootKey: string; item: NasFileItem | null };
export type Group = ReadonlyMap<string, TreeSelection>;
type Nodes = ReadonlyMap<string, TreePage>;

export const selectionKey = (rootKey: string, path: string): string => `${rootKey}\n${path}`;
export const selectionKeyOf = ({ rootKey, path }: TreeSelection): string => selectionKey(rootKey, path);
export const groupOf = (...selections: TreeSelection[]): Group =>
  new Map(selections.map((selection) => [selectionKeyOf(selection), selection]));

export const rootSelection = ({ path, key }: TreeRoot): TreeSelection => ({
  path,
  isDir: true,
  rootKey: key,
  item: null,
});

/** The folders that lead to the path, from the root down, with the path itself. */
export function ancestorsOf(path: string, rootPath: string): string[] {
  const below = stripRoot(normalizeTaskPath(path), normalizeTaskPath(rootPath));
  if (below === null) return [path];
  const above = [rootPath];
  for (const name of below.split("/").filter(Boolean)) above.push(joinDevicePath(above.at(-1) ?? "/", name));
  return above;
}

/** All that is known to lie in the folders of the group joins it. The same group when nothing does. */
export function withLoadedDescendants(group: Group, nodes: Nodes, roots: readonly TreeRoot[]): Group {
  const holders = new Map<string, Set<string>>();
  for (const { path, isDir, rootKey } of group.values())
    if (isDir && !isRootPath(roots, path)) {
      const folder = normalizeTaskPath(path);
      holders.set(folder, (holders.get(folder) ?? new Set()).add(rootKey));
    }
  if (holders.size === 0) return group;
  const grown = new Map(group);
  for (const [folder, { items }] of nodes) {
    const rootKeys = new Set<string>();
    for (let at = normalizeTaskPath(folder); at !== "/"; at = dirnameTaskPath(at))
      for (const key of holders.get(at) ?? []) rootKeys.add(key);
    for (const rootKey of rootKeys)
      for (const item of items) {
        const key = selectionKey(rootKey, item.path);
        if (!grown.has(key)) grown.set(key, { path: item.path, isDir: item.is_dir, rootKey, item });
      }
  }
  return grown.size === group.size ? group : grown;
}

/** The group with the entry and what lies in it. A root is no member: it can only be looked at. */
export function groupWith(group: Group, selection: TreeSelection, nodes: Nodes, roots: readonly TreeRoot[]): Group {
  const members = [...group.values(), selection].filter(({ path }) => !isRootPath(roots, path));
  return withLoadedDescendants(groupOf(...members), nodes, roots);
}

/** The group without the entries, what lies in them, and the folders that hold them: these are no longer whole. */
export function withoutBranches(group: Group, gone: readonly TreeSelection[]): Group {
  const goneKeys = new Set<string>();
  const holders = new Set<string>();
  for (const { rootKey, path } of gone) {
    const [self, ...above] = upwards(path);
    if (self !== undefined) goneKeys.add(selectionKey(rootKey, self));
    for (const folder of above) holders.add(selectionKey(rootKey, folder));
  }
  const stays = ({ rootKey, path }: TreeSelection): boolean => {
    const way = upwards(path).map((at) => selectionKey(rootKey, at));
    return !holders.has(way[0] ?? "") && !way.some((key) => goneKeys.has(key));
  };
  return new Map([...group].filter(([, selection]) => stays(selection)));
}

/** The group without these paths and what lies in them. */
export function withoutPaths(group: Group, gone: ReadonlySet<string>): Group {
  if (gone.size === 0) return group;
  return new Map([...group].filter(([, { path }]) => !upwards(path).some((at) => gone.has(at))));
}

/** The path and all folders above it. */
function upwards(path: string): string[] {
  const way = [normalizeTaskPath(path)];
  for (let at = dirnameTaskPath(path); at !== way.at(-1); at = dirnameTaskPath(at)) way.push(at);
  return way;
}

/** Where the focus goes when an entry was renamed, moved, or deleted (null). Null when it isn't concerned. */
export function migrateSelection(
  selected: TreeSelection | null,
  oldPath: string,
  nextPath: string | null,
): TreeSelection | null {
  const below = selected && stripRoot(normalizeTaskPath(selected.path), normalizeTaskPath(oldPath));
  if (!selected || below === null) return null;
  if (nextPath === null) return { path: dirnameTaskPath(oldPath), isDir: true, rootKey: selected.rootKey, item: null };
  if (below) return { ...selected, path: joinDevicePath(nextPath, below) };
  const item = selected.item && { ...selected.item, path: nextPath, filename: pathName(nextPath) };
  return { ...selected, path: nextPath, item };
}

/** The root that a selection stands below. */
export const rootOfSelection = (roots: readonly TreeRoot[], { rootKey, path }: TreeSelection): TreeRoot | undefined =>
  roots.find(({ key }) => key === rootKey) ?? findRootForPath(roots, path);
