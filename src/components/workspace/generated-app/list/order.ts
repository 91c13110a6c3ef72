import { isRecord } from "#shared/readers.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

export type GeneratedAppListEntry = { kind: "app"; app: DeviceApp } | { kind: "photos"; photos: NativeApp };
/** When the user moved an entry to the top, by its key. */
export type AppMoveToTopTimes = Readonly<Record<string, number>>;

/** No app can have this name. */
export const PHOTOS_KEY = "native:photos";

const timeOf = (text: string) => Date.parse(text) || 0;
/** Another app of the same name isn't moved along. */
export const moveKeyOf = (app: Pick<DeviceApp, "name" | "created_at">): string => `${app.name} ${app.created_at}`;

export const appOrderTime = (app: DeviceApp, moved: AppMoveToTopTimes): number =>
  Math.max(timeOf(app.created_at), moved[moveKeyOf(app)] ?? 0);

/** The newest or last moved first. */
export function orderGeneratedAppListEntries(
  apps: readonly DeviceApp[],
  photos: NativeApp | undefined,
  moved: AppMoveToTopTimes,
): GeneratedAppListEntry[] {
  const rows = apps.map((app, at) => ({ entry: { kind: "app", app } as const, time: appOrderTime(app, moved), at }));
  const album = photos && {
    entry: { kind: "photos", photos } as const,
    time: Math.max(timeOf(photos.installed_at), moved[PHOTOS_KEY] ?? 0),
    at: -1,
  };
  return [...(album ? [album] : []), ...rows]
    .toSorted((a, b) => b.time - a.time || a.at - b.at)
    .map((row) => row.entry);
}

export function loadAppMoveToTopTimes(deviceSn: string): AppMoveToTopTimes {
  if (!deviceSn) return {};
  try {
    const stored = storage.getObject(STORAGE_KEYS.appsMovedToTop + shortHash(deviceSn));
    if (!isRecord(stored)) return {};
    const times = Object.entries(stored).filter(([, time]) => Number.isFinite(time) && Number(time) > 0);
    return Object.fromEntries(times) as AppMoveToTopTimes;
  } catch {
    return {};
  }
}

export function moveAppToTop(deviceSn: string, key: string): AppMoveToTopTimes {
  const times = { ...loadAppMoveToTopTimes(deviceSn), [key]: Date.now() };
  storage.keep(STORAGE_KEYS.appsMovedToTop + shortHash(deviceSn), times);
  return times;
}
