import { normalizeApp } from "#shared/memory/exclusions.ts";
import type { Installed } from "./installed.ts";
import { CATALOG_CAP } from "./observed.ts";

export type CatalogRow = { name: string; displayName?: string; lastSeenMs: number | null; installed: boolean };

/** Parts of the system that nobody would call a program. */
const HIDDEN_INSTALLED = new Set([
  "uninstall",
  "uninst",
  "setup",
  "update",
  "updater",
  "unins000",
  "helper",
  "crashpad_handler",
]);

/** Programs to choose from: those that were really used first, then the others of this computer. */
export function mergeCatalog(
  observed: ReadonlyMap<string, number>,
  installed: readonly Installed[],
  excluded: readonly string[],
): CatalogRow[] {
  const rows = new Map<string, CatalogRow>();
  for (const [name, lastSeenMs] of observed) rows.set(normalizeApp(name), { name, lastSeenMs, installed: false });
  for (const { name, displayName } of installed) {
    const key = normalizeApp(name);
    const known = rows.get(key) ?? { name, lastSeenMs: null, installed: true };
    rows.set(key, { ...known, installed: true, ...(displayName && { displayName }) });
  }
  return [...rows]
    .filter(([key]) => !HIDDEN_INSTALLED.has(key) && !excluded.includes(key))
    .map(([, row]) => row)
    .toSorted(
      (one, other) =>
        (other.lastSeenMs ?? 0) - (one.lastSeenMs ?? 0) || (one.name.toLowerCase() < other.name.toLowerCase() ? -1 : 1),
    )
    .slice(0, CATALOG_CAP);
}
