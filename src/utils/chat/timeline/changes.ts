/** Structural equality of plain data. */
export function sameData(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, at) => sameData(item, b[at]));
  }
  if (a instanceof Map) {
    return b instanceof Map && a.size === b.size && sameData([...a], [...b]);
  }
  if (Array.isArray(b) || b instanceof Map) return false;
  const keys = definedKeys(a);
  return (
    keys.length === definedKeys(b).length &&
    keys.every((key) => sameData((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]))
  );
}

const definedKeys = (value: object) =>
  Object.keys(value).filter((key) => (value as Record<string, unknown>)[key] !== undefined);

type Changes<T> = { [Field in keyof T]?: T[Field] | undefined };

/**
 * The record with the changes written over it; undefined takes a field away. What stays equal keeps its identity,
 * the record itself included, so that nothing is drawn again for nothing.
 */
export function withChanges<T extends object>(record: T, changes: Changes<T>): T {
  let next: T | undefined;
  let removes = false;
  for (const field of Object.keys(changes) as (keyof T)[]) {
    const value = changes[field];
    if (sameData(record[field], value)) continue;
    next ??= { ...record };
    next[field] = value as T[keyof T];
    removes ||= value === undefined;
  }
  if (!next) return record;
  return removes ? withoutUndefined(next) : next;
}

/** Builds the record anew, because deleting a field makes every later access slow. */
function withoutUndefined<T extends object>(record: T): T {
  const kept = {} as T;
  for (const field of Object.keys(record) as (keyof T)[]) {
    if (record[field] !== undefined) kept[field] = record[field];
  }
  return kept;
}

/** The list with what `change` made of each item; the same list when nothing changed. */
export function mapChanged<T>(items: T[], change: (item: T) => T): T[] {
  let next: T[] | undefined;
  for (const [at, item] of items.entries()) {
    const changed = change(item);
    if (changed === item) continue;
    next ??= [...items];
    next[at] = changed;
  }
  return next ?? items;
}

export function highest(a: number | undefined, b: number | undefined): number | undefined {
  if (a === undefined || b === undefined) return a ?? b;
  return Math.max(a, b);
}
