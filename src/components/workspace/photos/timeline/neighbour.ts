import type { GridPlaces } from "#src/utils/photos/grid-places.ts";

const AT_EDGE: Record<string, (total: number) => number> = { Home: () => 0, End: (total) => total - 1 };

/** Where a key leads from a picture; undefined for other keys. */
export function neighbourOf(places: GridPlaces, place: number, key: string): number | undefined {
  const { columns, total } = places;
  const within = (at: number) => Math.min(Math.max(at, 0), total - 1);
  if (AT_EDGE[key]) return AT_EDGE[key](total);
  if (key === "ArrowLeft") return within(place - 1);
  if (key === "ArrowRight") return within(place + 1);
  const group = places.groupAt(place);
  if (!group || (key !== "ArrowUp" && key !== "ArrowDown")) return undefined;
  const column = (place - group.first) % columns;
  const row = Math.floor((place - group.first) / columns);
  const rows = Math.ceil(group.count / columns);
  if (key === "ArrowDown") {
    if (row < rows - 1) return group.first + Math.min((row + 1) * columns + column, group.count - 1);
    const next = places.groupAt(within(group.first + group.count));
    return next && next !== group ? next.first + Math.min(column, next.count - 1) : place;
  }
  if (row > 0) return place - columns;
  const before = group.first > 0 ? places.groupAt(group.first - 1) : undefined;
  if (!before) return place;
  const lastRow = (Math.ceil(before.count / columns) - 1) * columns;
  return before.first + Math.min(lastRow + column, before.count - 1);
}
