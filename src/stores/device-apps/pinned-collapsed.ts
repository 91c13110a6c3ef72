import { useSyncExternalStore } from "react";
import { Listeners } from "#src/utils/listeners.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

const COLLAPSED = "1";
const PREFIX = STORAGE_KEYS.pinnedAppsCollapsed;
/** What can't be stored holds as long as the page. */
const overrides = new Map<string, boolean>();
const changes = new Listeners<[]>();

const keyOf = (deviceSn: string, subject: string) => PREFIX + shortHash(`${deviceSn} ${subject}`);

export function isSidebarPinnedAppsCollapsed(deviceSn: string, subject: string): boolean {
  const key = keyOf(deviceSn, subject);
  const override = overrides.get(key);
  if (override !== undefined) return override;
  if (!deviceSn || !subject) return false;
  try {
    return storage.getString(key) === COLLAPSED;
  } catch {
    return false;
  }
}

export function setSidebarPinnedAppsCollapsed(deviceSn: string, subject: string, collapsed: boolean): void {
  if (isSidebarPinnedAppsCollapsed(deviceSn, subject) === collapsed) return;
  const key = keyOf(deviceSn, subject);
  const isKept = deviceSn && subject && storage.keep(key, collapsed ? COLLAPSED : undefined);
  if (isKept) overrides.delete(key);
  else overrides.set(key, collapsed);
  changes.tell();
}

export function subscribe(listener: () => void): () => void {
  const off = changes.add(listener);
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null) overrides.clear();
    else if (key.startsWith(PREFIX)) overrides.delete(key);
    else return;
    listener();
  };
  window.addEventListener("storage", onStorage);
  return () => {
    off();
    window.removeEventListener("storage", onStorage);
  };
}

export const useSidebarPinnedAppsCollapsed = (deviceSn: string, subject: string): boolean =>
  useSyncExternalStore(subscribe, () => isSidebarPinnedAppsCollapsed(deviceSn, subject));
