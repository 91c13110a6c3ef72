/** What was moved to the recycle bin while the device's index still lists it. */
export type PendingDeletion = { paths: ReadonlySet<string>; expectedTotal: number };

/** With what was deleted before, and is still listed, too. `total` is what was left then. */
export const pendingWith = (
  before: PendingDeletion | undefined,
  paths: readonly string[],
  total: number,
): PendingDeletion => ({
  paths: new Set([...(before?.paths ?? []), ...paths]),
  expectedTotal: Math.max(0, total - paths.length),
});

type Page<Row> = { items: readonly Row[]; total: number };

/** The page without what has gone. The index has caught up once it lists none of that, and no more than there can be. */
export function withoutPending<Row extends { path: string }>(
  { items, total }: Page<Row>,
  pending: PendingDeletion | undefined,
): Page<Row> & { pending?: PendingDeletion } {
  if (!pending) return { items, total };
  const left = items.filter(({ path }) => !pending.paths.has(path));
  if (left.length === items.length && total <= pending.expectedTotal) return { items, total };
  // Of several deletions it may have noticed the first ones.
  const least = Math.min(total, pending.expectedTotal);
  return { items: left, total: Math.max(least, total - pending.paths.size), pending };
}
