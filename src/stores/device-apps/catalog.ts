import { useEffect, useSyncExternalStore } from "react";
import { snKey } from "#shared/device-serial.ts";
import { failureReason, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { turnEnded } from "#src/stores/chat/endings/stopped.ts";
import { useDeviceInUse, useLocalServerClient } from "#src/stores/connection/index.ts";
import { Listeners } from "#shared/listeners.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { type NewestQuestion, newestQuestion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { findAppInstance } from "./app-instances.ts";
import { useAppsSupported } from "./supported.ts";

const FRESH_MS = 30_000;

export type AppCatalog = {
  apps: readonly DeviceApp[] | undefined;
  status: "loading" | "ready" | "unsupported" | "error";
  error?: string;
};
type Entry = {
  snapshot: AppCatalog;
  running: { via: LocalServerClient; done: Promise<void> } | undefined;
  fetchedAt: number;
  fetchedVia: LocalServerClient | undefined;
  reads: NewestQuestion;
  changed: Listeners;
  /** Whoever shows it reads it again. */
  old: Listeners;
};

const nothing: AppCatalog = { apps: undefined, status: "loading" };
/** One for each device; the last few that were looked at. */
const entries = new Map<string, Entry>();
subscribeSessionEpochBoundary(() => entries.clear());

export function entryFor(deviceSn: string): Entry {
  const key = snKey(deviceSn);
  const known = entries.get(key);
  if (known) return known;
  const entry: Entry = {
    snapshot: nothing,
    running: undefined,
    fetchedAt: 0,
    fetchedVia: undefined,
    reads: newestQuestion(),
    changed: new Listeners(),
    old: new Listeners(),
  };
  entries.set(key, entry);
  return entry;
}

function show(entry: Entry, snapshot: AppCatalog): void {
  entry.snapshot = snapshot;
  useAppsSupported.setState({ supported: snapshot.status !== "unsupported" });
  entry.changed.tell();
}

/** Reads the list again. "normal" is content with one that was read a moment ago. */
export function load(client: LocalServerClient, entry: Entry, reason: "normal" | "afterChange"): Promise<void> {
  if (reason === "normal") {
    if (entry.running?.via === client) return entry.running.done;
    const isFresh = entry.fetchedVia === client && performance.now() - entry.fetchedAt < FRESH_MS;
    if (isFresh && entry.snapshot.status === "ready") return Promise.resolve();
  }
  const done = entry.reads.ask(async (isNewest) => {
    const settle = (snapshot: AppCatalog) => {
      if (!isNewest()) return;
      entry.fetchedAt = performance.now();
      entry.fetchedVia = client;
      show(entry, snapshot);
    };
    try {
      settle({ apps: await client.listNasApps(), status: "ready" });
    } catch (error) {
      const { apps } = entry.snapshot;
      if (isMissingRouteError(error)) settle({ apps: undefined, status: "unsupported" });
      else if (apps) settle({ apps, status: "ready" });
      else settle({ apps, status: "error", error: failureReason(error) });
      // Nothing new was heard, so the next look asks again.
      if (isNewest()) entry.fetchedAt = -Infinity;
    }
    if (isNewest()) entry.running = undefined;
  });
  entry.running = { via: client, done };
  return done;
}

/** For whoever knows that something has changed. */
export const reloadNasApps = (client: LocalServerClient): Promise<void> =>
  load(client, entryFor(client.deviceSn), "afterChange");

/** Agents make apps and change them. What nobody looks at is read again by the next one who does. */
const growOld = oneAtATime(async (key) => {
  const entry = entries.get(key);
  // What is on its way may have been asked for before the change.
  await entry?.running?.done;
  if (!entry) return;
  entry.fetchedAt = -Infinity;
  // Who comes back to the page looks anyway.
  if (!document.hidden) entry.old.tell();
  await entry.running?.done;
});
turnEnded.add(() => entries.forEach((_, key) => growOld(key)));

/** What the device has just said of one app, before its whole list is read again. */
export function patchNasApp(deviceSn: string, app: DeviceApp, fields: Partial<DeviceApp>): void {
  const entry = entryFor(deviceSn);
  const { apps } = entry.snapshot;
  const known = apps && findAppInstance(apps, app);
  if (!known) return;
  show(entry, { ...entry.snapshot, apps: apps.map((one) => (one === known ? { ...one, ...fields } : one)) });
}

/**
 * The apps of the connected device, or of one that may be away for a moment. `reload` asks again, also while another
 * answer is on its way.
 */
export function useNasAppCatalog(ofDevice?: string): AppCatalog & { reload: () => Promise<void> } {
  const inUse = useDeviceInUse();
  const deviceSn = ofDevice ?? inUse;
  const connection = useLocalServerClient();
  return useAppsOf(deviceSn, deviceSn === connection?.deviceSn ? connection : undefined);
}

/** The same for a window that has no connection of its own, and only a way to the device. */
export function useAppsOf(
  deviceSn: string | undefined,
  client: LocalServerClient | undefined,
): AppCatalog & { reload: () => Promise<void> } {
  const entry = deviceSn === undefined ? undefined : entryFor(deviceSn);
  const snapshot = useSyncExternalStore(
    (changed) => entry?.changed.add(changed) ?? (() => {}),
    () => entry?.snapshot ?? nothing,
  );
  useEffect(() => {
    if (!client || deviceSn === undefined) return undefined;
    const shown = entryFor(deviceSn);
    const look = () => void load(client, shown, "normal");
    look();
    const ends = [onFocus(look), shown.old.add(look)];
    return () => ends.forEach((end) => end());
  }, [client, deviceSn]);
  return { ...snapshot, reload: async () => client && entry && load(client, entry, "afterChange") };
}

export const titleOf = (app: Pick<DeviceApp, "name" | "display_name">): string => app.display_name.trim() || app.name;
