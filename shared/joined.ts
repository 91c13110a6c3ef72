import { isRecord } from "./readers.ts";

/** Two trees of texts as one. Where both have something, the first counts. */
export function joined<First extends object, Later extends object>(first: First, later: Later): First & Later {
  const groups = Object.entries(first).map(([name, value]: [string, unknown]) => {
    const other: unknown = (later as Record<string, unknown>)[name];
    return [name, isRecord(value) ? joined(value, isRecord(other) ? other : {}) : value];
  });
  return { ...later, ...Object.fromEntries(groups) };
}
