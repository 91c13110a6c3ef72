import { filledText, isRecord, optional, record, time, or, type ReadBy } from "#shared/readers.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { Listeners } from "#shared/listeners.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

export const MOST_PINS = 40;

const pin = record({
  name: filledText(),
  pinnedAt: or((value: unknown) => time(value) || undefined, 0),
  displayName: optional(filledText()),
  iconEmoji: optional(filledText()),
});
/** An app that the user keeps at hand in the rail. */
export type SidebarAppPin = ReadBy<typeof pin>;
export type PinResult = "pinned" | "unpinned" | "limit-reached" | "unavailable";

/** One for all, so that readers see that nothing has changed. */
export const NO_PINS: readonly SidebarAppPin[] = [];

const newestFirst = (pins: readonly SidebarAppPin[]): readonly SidebarAppPin[] =>
  pins.length ? pins.toSorted((a, b) => b.pinnedAt - a.pinnedAt).slice(0, MOST_PINS) : NO_PINS;

export function parsePins(raw: string | null): readonly SidebarAppPin[] {
  let rows: unknown;
  try {
    rows = JSON.parse(raw ?? "");
  } catch {
    return NO_PINS;
  }
  if (!Array.isArray(rows)) return NO_PINS;
  const byName = new Map<string, SidebarAppPin>();
  for (const row of rows) {
    const read = pin(row);
    if (read && !byName.has(read.name)) byName.set(read.name, read);
  }
  return newestFirst([...byName.values()]);
}

/** After a sign-out nothing may tell the device's number. */
const keyOf = (deviceSn: string) => STORAGE_KEYS.appPins + shortHash(deviceSn);
const snapshots = new Map<string, readonly SidebarAppPin[]>();
const changes = new Listeners();

export function readPins(deviceSn: string): readonly SidebarAppPin[] {
  if (!deviceSn) return NO_PINS;
  const held = snapshots.get(deviceSn);
  if (held) return held;
  let raw: string | null = null;
  try {
    raw = storage.getString(keyOf(deviceSn));
  } catch {
    // Without storage there are none.
  }
  const pins = parsePins(raw);
  snapshots.set(deviceSn, pins);
  return pins;
}

export function writePins(deviceSn: string, next: readonly SidebarAppPin[]): void {
  if (!deviceSn) return;
  const pins = newestFirst(next);
  // A reader that writes because something has changed must not go round in circles.
  if (JSON.stringify(pins) === JSON.stringify(readPins(deviceSn))) return;
  snapshots.set(deviceSn, pins);
  storage.keep(keyOf(deviceSn), pins);
  changes.tell();
}

const toMillis = (text: string) => Math.max(Date.parse(text), 0) || 0;

export const pinOf = (
  { name, display_name, icon_emoji }: Pick<DeviceApp, "name" | "display_name" | "icon_emoji">,
  pinnedAt: number,
): SidebarAppPin => ({
  name,
  pinnedAt,
  ...(display_name && { displayName: display_name }),
  ...(icon_emoji && { iconEmoji: icon_emoji }),
});

/** Sets how it is to be, whatever it was before. */
export function applyLocalSidebarAppPin(
  deviceSn: string,
  app: Parameters<typeof pinOf>[0],
  pinned: boolean,
): PinResult {
  if (!deviceSn) return "unavailable";
  const pins = readPins(deviceSn);
  if (pins.some(({ name }) => name === app.name) === pinned) return pinned ? "pinned" : "unpinned";
  if (pinned && pins.length >= MOST_PINS) return "limit-reached";
  const others = pins.filter(({ name }) => name !== app.name);
  writePins(deviceSn, pinned ? [pinOf(app, Date.now()), ...others] : others);
  return pinned ? "pinned" : "unpinned";
}

export function subscribeSidebarAppPins(listener: () => void): () => void {
  const off = changes.add(listener);
  const onStorage = ({ key }: StorageEvent) => {
    if (key !== null && !key.startsWith(STORAGE_KEYS.appPins)) return;
    snapshots.clear();
    listener();
  };
  window.addEventListener("storage", onStorage);
  return () => {
    off();
    window.removeEventListener("storage", onStorage);
  };
}

/** The pins that the device itself keeps. */
export function serverSidebarAppPins(apps: readonly DeviceApp[] | undefined): readonly SidebarAppPin[] {
  const pinned = (apps ?? []).filter((app) => app.is_pinned && app.name);
  const once = pinned.filter((app, at) => pinned.findIndex(({ name }) => name === app.name) === at);
  return newestFirst(once.map((app) => pinOf(app, toMillis(app.pinned_at))));
}

/** Devices whose pins have moved, as a record of marks. */
export function arePinsMoved(deviceSn: string): boolean {
  const marks = storage.getObject(STORAGE_KEYS.appPinsMoved);
  return isRecord(marks) && marks[shortHash(deviceSn)] === true;
}

export function markPinsMoved(deviceSn: string): void {
  const marks = storage.getObject(STORAGE_KEYS.appPinsMoved);
  storage.keep(STORAGE_KEYS.appPinsMoved, { ...(isRecord(marks) && marks), [shortHash(deviceSn)]: true });
}
