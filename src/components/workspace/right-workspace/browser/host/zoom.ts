import { finite, isRecord } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9];
/** Some pixels too many are worth no smaller letters. */
const TOLERANCE = 1.05;
const MOST_ENTRIES = 200;

type ZoomEntry = { target?: number; dismissed?: true; at: number };
export type ZoomMemory = Record<string, ZoomEntry>;

const isUsable = (value: number) => Number.isFinite(value) && value > 0;

/** A smaller zoom at which a wide page fits, if one helps. */
export function suggestedBrowserHostZoom(panel: number, content: number, zoom: number): number | undefined {
  if (![panel, content, zoom].every(isUsable) || content <= (panel / zoom) * TOLERANCE) return undefined;
  const fitting = STEPS.findLast((step) => step <= (panel / content) * TOLERANCE) ?? STEPS[0]!;
  return fitting < zoom ? fitting : undefined;
}

const keyOf = (ownerId: string, origin: string) => `${ownerId} ${origin}`;
const isScoped = (key: string) => /^\S+ https?:\/\/\S+$/.test(key);

/** What the user has chosen for pages, by account and site. */
export function readAll(): ZoomMemory {
  const stored = storage.getObject(STORAGE_KEYS.browserHostZoom);
  return Object.fromEntries(
    Object.entries(isRecord(stored) ? stored : {}).flatMap(([key, value]) => {
      if (!isScoped(key) || !isRecord(value)) return [];
      const target = finite(value["target"]);
      const entry: ZoomEntry = {
        ...(target !== undefined && target > 0 && { target }),
        ...(value["dismissed"] === true && { dismissed: true }),
        at: finite(value["at"]) ?? 0,
      };
      return entry.target !== undefined || entry.dismissed ? [[key, entry]] : [];
    }),
  );
}

const writeAll = (memory: ZoomMemory) => {
  const newest = Object.entries(memory).toSorted(([, a], [, b]) => b.at - a.at);
  storage.keep(STORAGE_KEYS.browserHostZoom, Object.fromEntries(newest.slice(0, MOST_ENTRIES)));
};

export const browserHostZoomOf = (ownerId: string, origin: string): ZoomEntry | undefined =>
  readAll()[keyOf(ownerId, origin)];

export function rememberBrowserHostZoom(ownerId: string, origin: string, chosen: Omit<ZoomEntry, "at">): void {
  if (!ownerId || !origin) return;
  const memory = readAll();
  const key = keyOf(ownerId, origin);
  writeAll({ ...memory, [key]: { ...memory[key], ...chosen, at: Date.now() } });
}

/** The site is shown as it comes. Whoever resets it by hand isn't offered a smaller one again. */
export function forgetBrowserHostZoom(ownerId: string, origin: string): void {
  const { [keyOf(ownerId, origin)]: entry, ...others } = readAll();
  if (!ownerId || !origin || !entry) return;
  writeAll(entry.dismissed ? { ...others, [keyOf(ownerId, origin)]: { dismissed: true, at: Date.now() } } : others);
}
