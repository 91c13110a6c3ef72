/**
 * Adds a page to what is listed already. While rows come and go, a list moves on between its pages: what then comes once
 * more takes its new form in its old place, and nothing stands there twice.
 */
export function mergePage<T>(listed: readonly T[], page: readonly T[], keyOf: (row: T) => string): readonly T[] {
  if (page.length === 0) return listed;
  if (listed.length === 0 && new Set(page.map(keyOf)).size === page.length) return page;
  const places = new Map(listed.map((row, at) => [keyOf(row), at]));
  const merged = [...listed];
  for (const row of page) {
    const key = keyOf(row);
    const at = places.get(key);
    if (at !== undefined) merged[at] = row;
    else places.set(key, merged.push(row) - 1);
  }
  return merged;
}
