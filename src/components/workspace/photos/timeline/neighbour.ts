import { GAP, type GridPlaces } from "#src/utils/photos/grid-places.ts";

/** Where the keyboard is: on a picture, or on the heading above the one at this place. */
export type Stop = {
  place: number;
  isHeading: boolean;
  /** From which the heading was reached; the way goes on in it. */
  column?: number | undefined;
};

const AT_EDGE: Record<string, (total: number) => number> = { Home: () => 0, End: (total) => total - 1 };
const PAGES: Record<string, number> = { PageUp: -1, PageDown: 1 };

/** Where a key leads from a picture, in a view of this height; undefined for other keys. */
function neighbourOf(places: GridPlaces, place: number, key: string, height: number): number | undefined {
  const { columns, total, tile } = places;
  const within = (at: number) => Math.min(Math.max(at, 0), total - 1);
  if (AT_EDGE[key]) return AT_EDGE[key](total);
  if (key === "ArrowLeft") return within(place - 1);
  if (key === "ArrowRight") return within(place + 1);
  const group = places.groupAt(place);
  const pages = PAGES[key];
  if (!group || (pages === undefined && key !== "ArrowUp" && key !== "ArrowDown")) return undefined;
  const column = (place - group.first) % columns;
  if (pages !== undefined) {
    // One of the rows that were in view stays there.
    const way = pages * Math.max(height - tile, tile + GAP);
    const first = places.placeAt(places.boxOf(place).top + way);
    const there = places.groupAt(first) ?? group;
    return Math.min(first + column, there.first + there.count - 1);
  }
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

/** Where a key leads; undefined for other keys. The way up and down passes headings that can be pressed. */
export function nextStop(
  places: GridPlaces,
  from: Stop,
  key: string,
  { hasHeadings, height }: { hasHeadings: boolean; height: number },
): Stop | undefined {
  const group = places.groupAt(from.place);
  if (!group) return undefined;
  const picture = (place: number): Stop => ({ place, isHeading: false });
  if (from.isHeading) {
    const below = group.first + Math.min(from.column ?? 0, group.count - 1);
    if (key === "ArrowDown") return picture(below);
    if (key === "ArrowRight") return picture(group.first);
    if (key === "ArrowUp" && group.first === 0) return from;
    const to = neighbourOf(places, key === "ArrowUp" ? below : group.first, key, height);
    return to === undefined ? undefined : picture(to);
  }
  const to = neighbourOf(places, from.place, key, height);
  if (to === undefined) return undefined;
  if (!hasHeadings || (key !== "ArrowUp" && key !== "ArrowDown")) return picture(to);
  const column = (from.place - group.first) % places.columns;
  const other = places.groupAt(to);
  const isAtTop = key === "ArrowUp" && from.place - group.first < places.columns;
  if (isAtTop) return { place: group.first, isHeading: true, column };
  return other && other !== group ? { place: other.first, isHeading: true, column } : picture(to);
}
