/** The set without these. Browsers that we support don't all have a way of their own. */
export function withoutThose<Item>(from: ReadonlySet<Item>, gone: Iterable<Item>): Set<Item> {
  const left = new Set(from);
  for (const one of gone) left.delete(one);
  return left;
}
