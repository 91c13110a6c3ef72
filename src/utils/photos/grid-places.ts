import type { Day } from "./capture-time.ts";
import type { DayRun } from "./day-runs.ts";

export const GAP = 4;
/** The line with the name of the day, and the room above it where another day ends. */
export const HEADER = 18;
export const ABOVE_HEADER = 14;

export type Box = { left: number; top: number; width: number; height: number };
export type Group = {
  day: Day;
  /** The place of its first picture. */
  first: number;
  count: number;
  /** Where its name stands, and where its pictures begin. */
  top: number;
  tiles: number;
};

/** Where every picture of a library stands. It costs no more for many pictures of a day than for one. */
export class GridPlaces {
  readonly groups: readonly Group[];
  readonly columns: number;
  /** Tiles are square. */
  readonly tile: number;
  readonly height: number;
  readonly total: number;

  constructor(runs: readonly DayRun[], width: number, leastTile: number) {
    this.columns = Math.max(1, Math.floor((width + GAP) / (leastTile + GAP)));
    this.tile = Math.max((width - GAP * (this.columns - 1)) / this.columns, 1);
    const groups: Group[] = [];
    let [top, first] = [0, 0];
    for (const { day, count } of runs) {
      const header = top + (first === 0 ? 0 : ABOVE_HEADER);
      const tiles = header + HEADER + GAP;
      groups.push({ day, first, count, top: header, tiles });
      top = tiles + Math.ceil(count / this.columns) * (this.tile + GAP) - GAP;
      first += count;
    }
    this.groups = groups;
    this.height = top;
    this.total = first;
  }

  /** The last group whose `key` isn't beyond the place or offset. */
  groupAt(value: number, key: "first" | "top" = "first"): Group | undefined {
    return this.groups[this.#indexAt(value, key)];
  }

  #indexAt(value: number, key: "first" | "top"): number {
    let [from, to] = [0, this.groups.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if ((this.groups[middle]?.[key] ?? 0) <= value) from = middle + 1;
      else to = middle;
    }
    return Math.max(from - 1, 0);
  }

  boxOf(place: number): Box {
    const group = this.groupAt(place);
    const at = place - (group?.first ?? 0);
    const step = this.tile + GAP;
    return {
      left: (at % this.columns) * step,
      top: (group?.tiles ?? 0) + Math.floor(at / this.columns) * step,
      width: this.tile,
      height: this.tile,
    };
  }

  /** The first picture of the row that is at this offset, or of the next one below it. */
  placeAt(offset: number): number {
    const group = this.groupAt(offset, "top");
    if (!group) return 0;
    const row = Math.max(Math.ceil((offset - group.tiles - this.tile) / (this.tile + GAP)), 0);
    return Math.min(group.first + Math.min(row * this.columns, group.count), this.total - 1);
  }

  /** From and up to which place pictures can be seen between two offsets, and the groups that they are of. */
  between(top: number, bottom: number): { first: number; end: number; groups: readonly Group[] } {
    const [from, to] = [this.#indexAt(top, "top"), this.#indexAt(bottom, "top")];
    const last = this.groups[to];
    if (!last) return { first: 0, end: 0, groups: [] };
    const rows = Math.max(Math.ceil((bottom - last.tiles) / (this.tile + GAP)), 0);
    const end = last.first + Math.min(rows * this.columns, last.count);
    return { first: Math.min(this.placeAt(top), end), end, groups: this.groups.slice(from, to + 1) };
  }

  /** Every picture that the rectangle overlaps, also far outside of what can be seen. Touching edges don't count. */
  placesIn({ left, top, width, height }: Box): number[] {
    const [right, bottom, step] = [left + width, top + height, this.tile + GAP];
    const after = (edge: number) => Math.max(Math.floor((edge - this.tile) / step) + 1, 0);
    const [from, to] = [after(left), Math.min(Math.ceil(right / step), this.columns)];
    const places: number[] = [];
    for (let at = this.#indexAt(top, "top"); at < this.groups.length; at += 1) {
      const { tiles, first, count } = this.groups[at] as Group;
      if (tiles >= bottom) break;
      const rows = Math.min(Math.ceil((bottom - tiles) / step), Math.ceil(count / this.columns));
      for (let row = after(top - tiles); row < rows; row += 1)
        for (let column = from; column < to; column += 1) {
          const place = row * this.columns + column;
          if (place < count) places.push(first + place);
        }
    }
    return places;
  }
}
