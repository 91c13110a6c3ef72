/** What was moved to the recycle bin while the device's index still lists it. */
export type PendingDeletion = { paths: ReadonlySet<string>; expectedTotal: number };
type Page<Row> = { items: readonly Row[]; total: number };

/** The page without what has gone. The index has caught up once it lists none of that, and no more than there can be. */
export function withoutPending<Row extends { path: string }>(
  { items, total }: Page<Row>,
  pending: PendingDeletion | undefined,
): Page<Row> & { pending?: PendingDeletion } {
  if (!pending) return { items, total };
  const left = items.filter(({ path }) => !pending.paths.has(path));
  if (left.length === items.length && total <= pending.expectedTotal) return { items, total };
  return { items: left, total: Math.max(0, total - pending.paths.size), pending };
}
