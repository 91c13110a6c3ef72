import type { FileEntry } from "./entry.ts";

const { compare } = new Intl.Collator(undefined, { numeric: true });
const byPath = (a: FileEntry, b: FileEntry) => (a.path < b.path ? -1 : Number(a.path > b.path));
const isMedium = ({ file_type }: FileEntry) => file_type === 1 || file_type === 2;
/** For pictures and films the time at which they were taken. */
export const indexTime = (entry: FileEntry): number => (isMedium(entry) ? entry.created_at : entry.mtime);

const ORDERS = {
  name: (a: FileEntry, b: FileEntry) => compare(a.filename, b.filename),
  size: (a: FileEntry, b: FileEntry) => a.size - b.size,
  kind: (a: FileEntry, b: FileEntry) => a.file_type - b.file_type,
  created: (a: FileEntry, b: FileEntry) => a.created_at - b.created_at,
  changed: (a: FileEntry, b: FileEntry) => a.mtime - b.mtime,
  taken: (a: FileEntry, b: FileEntry) => indexTime(a) - indexTime(b),
};
export type Order = keyof typeof ORDERS;

/** More at once are sorted anew rather than put in one by one. */
const MANY = 500;

/** Files in every order that somebody has asked for, kept right while some come and go. */
export class Rows {
  readonly #known = new Map<string, FileEntry>();
  readonly #sorted = new Map<Order, FileEntry[]>();
  /** Grows with each change. */
  version = 0;

  get(path: string): FileEntry | undefined {
    return this.#known.get(path);
  }

  put(entries: FileEntry[]): void {
    if (entries.length > MANY) this.#sorted.clear();
    for (const entry of entries) {
      this.#take(entry.path);
      this.#known.set(entry.path, entry);
      for (const [order, rows] of this.#sorted) rows.splice(placeOf(rows, entry, order), 0, entry);
    }
    if (entries.length) this.version++;
  }

  drop(paths: Iterable<string>): void {
    const gone = [...paths];
    if (gone.length > MANY) this.#sorted.clear();
    for (const path of gone) if (this.#take(path)) this.version++;
  }

  paths(): Iterable<string> {
    return this.#known.keys();
  }

  #take(path: string): boolean {
    const entry = this.#known.get(path);
    if (!entry) return false;
    for (const [order, rows] of this.#sorted) rows.splice(placeOf(rows, entry, order), 1);
    return this.#known.delete(path);
  }

  /** The smallest first; not to be changed. */
  in(order: Order): readonly FileEntry[] {
    let rows = this.#sorted.get(order);
    if (!rows) {
      rows = [...this.#known.values()].toSorted(whole(order));
      this.#sorted.set(order, rows);
    }
    return rows;
  }
}

const whole = (order: Order) => (a: FileEntry, b: FileEntry) =>
  ORDERS[order](a, b) || (order === "name" ? 0 : compare(a.filename, b.filename)) || byPath(a, b);

function placeOf(rows: readonly FileEntry[], entry: FileEntry, order: Order): number {
  const compareRows = whole(order);
  let [from, to] = [0, rows.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compareRows(rows[middle] as FileEntry, entry) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** A part of rows that stand in rising order, from either end. */
export function part(rows: readonly FileEntry[], start: number, size: number, isFalling: boolean): FileEntry[] {
  if (!isFalling) return rows.slice(start, start + size);
  const end = Math.max(rows.length - start, 0);
  return rows.slice(Math.max(end - size, 0), end).toReversed();
}
