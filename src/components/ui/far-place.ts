type List = {
  count: number;
  columns?: number;
  /** How many rows are in view. */
  rows: number;
};

/** Where Home, End and the page keys lead in a list that isn't drawn whole; undefined for any other key. */
export function farPlace(key: string, from: number, { count, columns = 1, rows }: List): number | undefined {
  // One of the rows that were in view stays there.
  const page = Math.max(Math.floor(rows) - 1, 1) * columns;
  const places: Record<string, number> = { Home: 0, End: count - 1, PageUp: from - page, PageDown: from + page };
  const place = places[key];
  return place === undefined ? undefined : Math.max(Math.min(place, count - 1), 0);
}
