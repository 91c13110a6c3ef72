import { FileType, type NasFileItem } from "#shared/device-files.ts";
import {
  canReadRoot,
  isFixedFolder,
  type SystemNote,
  type TreeRoot,
  type TreeSection,
} from "#src/services/device-files/roots.ts";
import type { TreeSelection } from "#src/stores/context-library/selection.ts";
import type { TreeData } from "#src/stores/context-library/state.ts";
import { hasMore, type TreePage } from "#src/stores/context-library/tree-page.ts";
import { joinDevicePath, normalizeTaskPath, stripRoot } from "#src/utils/device-files/paths.ts";

type Place = { key: string; depth: number; path: string };

export type NodeRow = Place & {
  kind: "node";
  label: string;
  root: TreeRoot;
  item: NasFileItem;
  isRoot: boolean;
  isDir: boolean;
  expanded: boolean;
  fixed: boolean;
};
/** A word about the coding sessions, and the one next step. */
export type TreeGuide = { textKey: GuideKey; actionKey: GuideKey };
type GuideKey = `contextImport.footprints.tree.${"off" | "offAction" | "noAgent" | "noAgentAction"}`;

export type StatusRow = Place &
  (
    | { kind: "verifying" | "loading" | "empty" }
    | { kind: "error"; message: string | null }
    | { kind: "guide"; guide: TreeGuide }
    | { kind: "capped"; count: number; total: number }
    | { kind: "load-more"; loaded: number; total: number; loading: boolean }
  );
export type SystemRow = { kind: "system"; key: string; depth: 0; note: SystemNote };
/** The room between two sections. */
export type GapRow = { kind: "gap"; key: string; depth: 0 };
export type TreeRow = NodeRow | StatusRow | SystemRow | GapRow;

export type PinnedFolder = {
  parent: string;
  rootKey: string;
  item: NasFileItem;
  /** What was known of its parent when it was made. */
  before?: TreePage | undefined;
};

export type RowsInput = Pick<TreeData, "nodes" | "expanded" | "consented"> & {
  sections: readonly TreeSection[];
  /** A folder that was just made, and that its parent doesn't list yet. */
  pinnedNewFolder?: PinnedFolder | null;
  /**
   * What an address or a search has led to. It is shown although it may lie far beyond what is loaded, and stays when
   * something else is chosen: the rows below it would move under the pointer.
   */
  revealed?: { rootKey: string; item: NasFileItem } | null;
  /** Below the coding sessions, when they are open. */
  guide?: TreeGuide | undefined;
  /** What the user calls an entry that the device calls otherwise, such as an agent's home. */
  nameOf?: (item: NasFileItem, root: TreeRoot) => string | undefined;
};

export const selectionOfRow = ({ path, isDir, root, isRoot, item }: NodeRow): TreeSelection => ({
  path,
  isDir,
  rootKey: root.key,
  item: isRoot ? null : item,
});

export const folderItem = (path: string, filename: string): NasFileItem => ({
  path,
  filename,
  is_dir: true,
  size: 0,
  file_type: FileType.Dir,
  created_at: 0,
  updated_at: 0,
});

/** Rows of entries that are as they were stay the same, so that only what has changed is drawn. */
const drawn = new WeakMap<NasFileItem, NodeRow>();

type Folded = {
  root: TreeRoot;
  depth: number;
  nameOf: RowsInput["nameOf"];
  rows: readonly NodeRow[];
  folders: readonly NodeRow[];
};
/** The rows of a folder's content with all of its own folders closed: thousands are there again at once. */
const foldedRows = new WeakMap<readonly NasFileItem[], Folded>();

/** The whole tree as one flat list. */
const holds = ({ items }: TreePage, { path }: NasFileItem) => items.some((item) => item.path === path);

export function buildTreeRows(input: RowsInput): TreeRow[] {
  const { nodes, expanded, consented, pinnedNewFolder, nameOf } = input;
  const rows: TreeRow[] = [];

  const isOpen = ({ is_dir, path }: NasFileItem) => is_dir && expanded[path] === true;
  const rowOf = (
    item: NasFileItem,
    root: TreeRoot,
    depth: number,
    isRoot: boolean,
    isExpanded = isOpen(item),
  ): NodeRow => {
    const label = isRoot ? root.label : (nameOf?.(item, root) ?? item.filename);
    const before = drawn.get(item);
    if (before?.root === root && before.depth === depth && before.expanded === isExpanded && before.label === label)
      return before;
    const row: NodeRow = {
      kind: "node",
      key: `node:${root.key}:${item.path}`,
      depth,
      path: item.path,
      label,
      root,
      item,
      isRoot,
      isDir: item.is_dir,
      expanded: isExpanded,
      // Only near its root can a folder be one of the device's own.
      fixed: depth < 2 && isFixedFolder(root, item.path),
    };
    drawn.set(item, row);
    return row;
  };

  const pushItem = (item: NasFileItem, root: TreeRoot, depth: number, isRoot = false): void => {
    const row = rowOf(item, root, depth, isRoot);
    rows.push(row);
    if (!row.expanded) return;
    if (isRoot && root.kind === "local-context" && input.guide)
      rows.push({ kind: "guide", key: "guide", depth: 1, path: item.path, guide: input.guide });
    pushChildren(item.path, root, depth + 1);
  };

  const pushItems = (items: readonly NasFileItem[], root: TreeRoot, depth: number): void => {
    let known = foldedRows.get(items);
    if (known?.root !== root || known.depth !== depth || known.nameOf !== nameOf) {
      const made = items.map((item) => rowOf(item, root, depth, false, false));
      known = { root, depth, nameOf, rows: made, folders: made.filter(({ isDir }) => isDir) };
      foldedRows.set(items, known);
    }
    if (!known.folders.some(({ path }) => expanded[path] === true)) {
      rows.push(...known.rows);
      return;
    }
    for (const row of known.rows) {
      if (row.isDir && expanded[row.path] === true) pushItem(row.item, root, depth);
      else rows.push(row);
    }
  };

  const pushChildren = (path: string, root: TreeRoot, depth: number): void => {
    const page = nodes.get(path);
    const place = (kind: string): Place => ({ key: `${kind}:${root.key}:${path}`, depth, path });
    const failed = (): StatusRow => ({ kind: "error", ...place("error"), message: page?.error ?? null });
    if (!canReadRoot(root, consented)) {
      if (path !== root.path) return;
      if (page?.loading) rows.push({ kind: "verifying", ...place("verifying") });
      else if (page && page.error !== null) rows.push(failed());
      return;
    }
    const isPinnedHere = pinnedNewFolder?.parent === path && pinnedNewFolder.rootKey === root.key;
    // A list that is newer and whole knows better whether it is still there.
    const isTold = page?.loadedOnce && !page.loading && !hasMore(page) && !page.capped;
    const isGone = isPinnedHere && isTold && page !== pinnedNewFolder.before && !holds(page, pinnedNewFolder.item);
    const pinned = isPinnedHere && !isGone ? pinnedNewFolder.item : undefined;
    if (pinned) pushItem(page?.items.find((item) => item.path === pinned.path) ?? pinned, root, depth);
    if (!page) {
      rows.push({ kind: "loading", ...place("loading") });
      return;
    }
    if (!page.loadedOnce) {
      rows.push(page.loading ? { kind: "loading", ...place("loading") } : failed());
      return;
    }
    const isPartial = hasMore(page) || page.capped;
    const revealed = isPartial ? revealedBelow(input.revealed, path, root) : undefined;
    if (revealed && revealed.path !== pinned?.path && !page.items.some((item) => item.path === revealed.path))
      pushItem(revealed, root, depth);
    pushItems(pinned ? page.items.filter(({ path: one }) => one !== pinned.path) : page.items, root, depth);
    if (page.error !== null) rows.push(failed());
    else if (page.capped)
      rows.push({ kind: "capped", ...place("capped"), count: page.items.length, total: page.total });
    else if (hasMore(page)) {
      const { items, total, loading } = page;
      rows.push({ kind: "load-more", ...place("more"), loaded: items.length, total, loading });
    } else if (page.items.length === 0 && !pinned) rows.push({ kind: "empty", ...place("empty") });
  };

  for (const { id, roots, notes } of input.sections) {
    const isFixed = roots.length > 0 && id !== "user" && id !== "external";
    const last = rows.at(-1);
    // The device's own folders stand together.
    const goesOn = isFixed && last !== undefined && "root" in last && last.root.kind !== "external";
    if (last && !goesOn && roots.length + notes.length > 0) rows.push({ kind: "gap", key: `gap:${id}`, depth: 0 });
    for (const root of roots) pushItem(rootItem(root), root, 0, true);
    for (const note of notes) rows.push({ kind: "system", key: note.key, depth: 0, note });
  }
  return rows;
}

const rootItems = new WeakMap<TreeRoot, NasFileItem>();
function rootItem(root: TreeRoot): NasFileItem {
  const item = rootItems.get(root) ?? folderItem(root.path, root.label);
  rootItems.set(root, item);
  return item;
}

const madeUp = new WeakMap<NasFileItem, Map<string, NasFileItem>>();

/** The entry of this folder that leads to what was asked for, or is it. */
function revealedBelow(revealed: RowsInput["revealed"], folder: string, root: TreeRoot): NasFileItem | undefined {
  if (revealed?.rootKey !== root.key) return undefined;
  const { item } = revealed;
  const below = stripRoot(normalizeTaskPath(item.path), normalizeTaskPath(folder));
  if (!below) return undefined;
  const [name = "", ...deeper] = below.split("/");
  if (deeper.length === 0) return item;
  const path = joinDevicePath(folder, name);
  const ways = madeUp.get(item) ?? new Map<string, NasFileItem>();
  madeUp.set(item, ways);
  const way = ways.get(path) ?? { ...folderItem(path, name), stat_skipped: true };
  ways.set(path, way);
  return way;
}

export const isFocusable = (row: TreeRow): boolean =>
  row.kind !== "gap" && ["node", "system", "error", "guide", "load-more"].includes(row.kind);

/** The next row that can take the keyboard's focus, or -1. */
export function findNext(rows: readonly TreeRow[], from: number, step: 1 | -1, fits = isFocusable): number {
  for (let at = from + step; at >= 0 && at < rows.length; at += step) if (fits(rows[at]!)) return at;
  return -1;
}

/** The row of the folder in which the row lies, or -1. */
export const findParentIndex = (rows: readonly TreeRow[], from: number): number =>
  findNext(rows, from, -1, ({ depth, kind }) => kind === "node" && depth < (rows[from]?.depth ?? 0));

/** All entries between two rows, roots and folders of the device's own left out. */
export function rangeSelection(
  rows: readonly TreeRow[],
  anchor: TreeSelection | null,
  target: NodeRow,
): TreeSelection[] {
  const alone = [selectionOfRow(target)];
  if (target.isRoot || target.fixed || !anchor) return alone;
  const isAt = (path: string, rootKey: string) => (row: TreeRow) =>
    row.kind === "node" && row.path === path && row.root.key === rootKey;
  const ends = [
    rows.findIndex(isAt(anchor.path, anchor.rootKey)),
    rows.findIndex(isAt(target.path, target.root.key)),
  ].toSorted((a, b) => a - b);
  const [first = -1, last = -1] = ends;
  if (first < 0) return alone;
  const between = rows
    .slice(first, last + 1)
    .filter((row): row is NodeRow => row.kind === "node" && !row.isRoot && !row.fixed);
  return between.length > 0 ? between.map(selectionOfRow) : alone;
}
