import type { NasFileItem } from "#shared/device-files.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";

/** No folder shows more than that. */
export const TREE_NODE_HARD_CAP = 10_000;
/** Names alone: sizes and times come with the file that is opened. */
export const TREE_LIST_OPTIONS = { size: 200, skipStat: true } as const;

/** What is known of one folder's content. */
export type TreePage = {
  items: readonly NasFileItem[];
  total: number;
  /** The page to ask for next, from 1. */
  nextIndex: number;
  loading: boolean;
  /** Why the last request failed, in the user's words; empty when there are none. */
  error: string | null;
  capped: boolean;
  loadedOnce: boolean;
  lastPageEmpty: boolean;
};

export const emptyTreePage: TreePage = {
  items: [],
  total: 0,
  nextIndex: 1,
  loading: false,
  error: null,
  capped: false,
  loadedOnce: false,
  lastPageEmpty: false,
};

export type ListAnswer = { content?: readonly NasFileItem[] | undefined; total?: number | undefined };

const totalOf = ({ total }: ListAnswer, before: number): number =>
  Number.isFinite(total) ? (total as number) : before;

/** The page with one more answer. */
export function applyPage(page: TreePage, requestedIndex: number, answer: ListAnswer): TreePage {
  const content = answer.content ?? [];
  const items = mergePage(page.items, content, ({ path }) => path);
  const isOver = items.length > TREE_NODE_HARD_CAP;
  return {
    items: isOver ? items.slice(0, TREE_NODE_HARD_CAP) : items,
    total: totalOf(answer, page.total),
    nextIndex: content.length > 0 ? requestedIndex + 1 : page.nextIndex,
    loading: false,
    error: null,
    capped: page.capped || isOver,
    loadedOnce: true,
    lastPageEmpty: content.length === 0,
  };
}

export const hasMore = ({ items, total, lastPageEmpty, loadedOnce, capped }: TreePage): boolean =>
  loadedOnce && !capped && !lastPageEmpty && items.length < total;

const sameItem = (a: NasFileItem, b: NasFileItem | undefined): boolean =>
  a.path === b?.path && a.is_dir === b.is_dir && a.size === b.size && a.updated_at === b.updated_at;

/** Whether both show the same, so that nothing has to be drawn anew. */
export const sameContent = (a: TreePage, b: TreePage): boolean =>
  a.total === b.total && a.items.length === b.items.length && a.items.every((item, at) => sameItem(item, b.items[at]));

/** Entries that came without their size and times say so. */
export const markStatSkipped = (answer: ListAnswer): ListAnswer => ({
  ...answer,
  content: answer.content?.map((item) => (item.updated_at > 0 || item.is_dir ? item : { ...item, stat_skipped: true })),
});

/** The most folders that are remembered while others can be dropped. */
const MOST_NODES = 200;

/** Forgets the oldest folders that nobody looks at. The same map when there is room for all. */
export function evictCollapsed(
  nodes: ReadonlyMap<string, TreePage>,
  keep: ReadonlySet<string>,
  cap = MOST_NODES,
): ReadonlyMap<string, TreePage> {
  let excess = nodes.size - cap;
  if (excess <= 0) return nodes;
  const kept = new Map(nodes);
  for (const [path, page] of nodes) {
    if (excess <= 0) break;
    if (keep.has(path) || page.loading) continue;
    kept.delete(path);
    excess--;
  }
  return kept.size === nodes.size ? nodes : kept;
}
