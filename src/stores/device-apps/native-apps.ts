import { useEffect, useSyncExternalStore } from "react";
import { snKey } from "#shared/device-serial.ts";
import type { NativeApp, NativeAppChanges } from "#src/services/local-server/domains/installed-apps.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { getCurrentLocalServerClient, useDeviceInUse, useLocalServerClient } from "#src/stores/connection/index.ts";
import { Listeners } from "#shared/listeners.ts";
import {
  getRegion,
  type NewestQuestion,
  newestQuestion,
  SessionBoundaryError,
  tokenStorage,
} from "#src/utils/session/index.ts";
import { sharedStoreCapabilities } from "./store-capabilities.ts";

/** Apps whose screens are part of this application. */
export type NativeAppsState = { photos: NativeApp | undefined; manage: boolean };
export const NO_NATIVE_APPS: NativeAppsState = { photos: undefined, manage: false };
const ALBUM = "photos";

/** Devices without any have a state, too; what can't be read is thrown. */
export async function fetchNativeAppsState(client: LocalServerClient): Promise<NativeAppsState> {
  const orNone = (error: unknown) => {
    if (isMissingRouteError(error)) return undefined;
    throw error;
  };
  const { features = [] } = (await sharedStoreCapabilities(client).catch(orNone)) ?? {};
  if (!features.includes("native_apps")) return NO_NATIVE_APPS;
  const apps = await client.listNativeApps().catch(orNone);
  if (!apps) return NO_NATIVE_APPS;
  return { photos: apps.find(({ id }) => id === ALBUM), manage: features.includes("native_apps_manage") };
}

type Entry = {
  state: NativeAppsState | undefined;
  running: Promise<void> | undefined;
  reads: NewestQuestion;
  /** Rises with each change that was made here. */
  revision: number;
  changed: Listeners;
};
const entries = new Map<string, Entry>();

/** Whose device it is, without a ":". */
const scope = () => encodeURIComponent(`${tokenStorage.getUserSub() ?? ""}@${getRegion()}`);
const keyOf = (deviceSn: string) => `${scope()}:${snKey(deviceSn)}`;
const deviceOf = (key: string) => key.slice(key.indexOf(":") + 1);

export function entryFor(key: string): Entry {
  const known = entries.get(key);
  if (known) return known;
  for (const other of entries.keys()) if (deviceOf(other) === deviceOf(key)) entries.delete(other);
  const entry: Entry = {
    state: undefined,
    running: undefined,
    reads: newestQuestion(),
    revision: 0,
    changed: new Listeners(),
  };
  entries.set(key, entry);
  return entry;
}

export function load(client: LocalServerClient, entry: Entry, mode: "normal" | "ifEmpty" | "force"): Promise<void> {
  if (mode !== "force" && entry.running) return entry.running;
  if (mode === "ifEmpty" && entry.state) return Promise.resolve();
  const { revision } = entry;
  const read = async (isNewest: () => boolean) => {
    try {
      const state = await fetchNativeAppsState(client);
      if (!isNewest() || entry.revision !== revision) return;
      entry.state = state;
      entry.changed.tell();
    } catch (error) {
      if (!isNewest() || error instanceof SessionBoundaryError) return;
      console.warn("[native-apps] load failed:", error);
    }
  };
  const running = entry.reads.ask(read).finally(() => {
    if (entry.running === running) entry.running = undefined;
  });
  entry.running = running;
  return running;
}

/** Changes the album on the device, and shows at once what the device has made of it. `isSo` knows it after a lost answer. */
async function change(
  work: (client: LocalServerClient) => Promise<NativeApp>,
  isSo: (album: NativeApp) => boolean,
): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("the device isn't connected");
  const entry = entryFor(keyOf(client.deviceSn));
  try {
    const photos = await settled(
      () => work(client),
      async () => (await client.listNativeApps()).find((app) => app.id === ALBUM && isSo(app)),
    );
    entry.revision++;
    entry.state = { ...(entry.state ?? NO_NATIVE_APPS), photos };
    entry.changed.tell();
  } catch (error) {
    // Nobody knows yet what is there now.
    void load(client, entry, "force");
    throw error;
  }
}

export const albumActions = {
  install: () =>
    change(
      async (client) => client.installNativeApp(ALBUM),
      (album) => album.installed,
    ),
  uninstall: () =>
    change(
      async (client) => client.uninstallNativeApp(ALBUM),
      (album) => !album.installed,
    ),
  update: (changes: NativeAppChanges) =>
    change(
      async (client) => client.updateNativeApp(ALBUM, changes),
      (album) => Object.entries(changes).every(([field, value]) => album[field as keyof NativeAppChanges] === value),
    ),
  pin: (pinned: boolean) =>
    change(
      async (client) => client.setNativeAppPinned(ALBUM, pinned),
      (album) => album.pinned === pinned,
    ),
};

/** Asks again, as another computer may have installed or removed the album. */
export const reloadNativeApps = (client: LocalServerClient): Promise<void> =>
  load(client, entryFor(keyOf(client.deviceSn)), "normal");

/** What the connected device knows of the album; undefined until it has said so. */
export function useNativeApps(): NativeAppsState | undefined {
  const client = useLocalServerClient();
  const deviceSn = useDeviceInUse();
  const entry = deviceSn === undefined ? undefined : entryFor(keyOf(deviceSn));
  useEffect(() => {
    if (client && entry) void load(client, entry, "normal");
  }, [client, entry]);
  return useSyncExternalStore(
    (changed) => entry?.changed.add(changed) ?? (() => {}),
    () => entry?.state,
  );
}
