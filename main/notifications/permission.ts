import { createRequire } from "node:module";
import type { DesktopNotificationPermission, PermissionStatus } from "#shared/notifications/permission.ts";
import { isRecord } from "#shared/readers.ts";
import { waitAtMost, withinTime } from "#shared/within-time.ts";

export const READ_TIMEOUT_MS = 3000;
/** The system's question stands until the user answers it. */
export const REQUEST_TIMEOUT_MS = 120_000;
const SETTINGS_TIMEOUT_MS = 5000;
const SETTINGS_URLS = [
  "x-apple.systempreferences:com.apple.Notifications-Settings.extension",
  "x-apple.systempreferences:com.apple.preference.notifications",
] as const;

/** Whether it was started; the answer comes later. */
type Query = (callback: (status: unknown) => void) => boolean;
type NativeModule = { getNotificationPermission: Query; requestNotificationPermission: Query };

const validNative = (module: unknown): module is NativeModule =>
  isRecord(module) &&
  typeof module["getNotificationPermission"] === "function" &&
  typeof module["requestNotificationPermission"] === "function";

/** The system's own numbers for what it has decided, as its module gives them. */
const STATUSES: ReadonlyMap<unknown, PermissionStatus> = new Map<unknown, PermissionStatus>([
  [0, "not-determined"],
  [1, "denied"],
  [2, "granted"],
  // Provisional, and for a short visit: notices come all the same.
  [3, "granted"],
  [4, "granted"],
  ["not-determined", "not-determined"],
  ["denied", "denied"],
  ["granted", "granted"],
]);

/** The browsers whose windows ours can be, as a Mac knows them. */
const BROWSERS: Readonly<Record<string, string>> = {
  Chromium: "org.chromium.Chromium",
  "Google Chrome": "com.google.Chrome",
  "Microsoft Edge": "com.microsoft.edgemac",
};

/** On a Mac the browser shows the notices, so its name stands in the system's settings. Undefined for other programs. */
export function noticeSender(program = ""): { name: string; id: string } | undefined {
  const [, name = ""] = /\/([^/]+)\.app\/Contents\//.exec(program) ?? [];
  const id = BROWSERS[name];
  return id === undefined ? undefined : { name, id };
}

type Around = {
  platform: string;
  appName: string;
  /** May fail, or answer anything. */
  loadNative: () => unknown;
  openExternal: (address: string) => Promise<boolean>;
  bundleId: () => Promise<string | undefined>;
};

/** Work that all who ask for it meanwhile share. */
function shared<T>(work: () => Promise<T>) {
  let running: Promise<T> | undefined;
  return {
    get running() {
      return running;
    },
    run: () => (running ??= work().finally(() => (running = undefined))),
  };
}

export const loadPermissionModule = (path: string) => (): unknown => createRequire(import.meta.url)(path);

/** Asks the system for its permission, and leads to where the user can change it. Never fails. */
export function createDesktopNotificationPermissions({
  platform,
  appName,
  loadNative,
  openExternal,
  bundleId,
}: Around) {
  const isMac = platform === "darwin";
  const answer = (status: PermissionStatus): DesktopNotificationPermission => ({ status, appName });

  async function ask(query: keyof NativeModule, timeoutMs: number): Promise<DesktopNotificationPermission> {
    if (!isMac) return answer("unsupported");
    const asked = new Promise<unknown>((resolve, reject) => {
      const native = loadNative();
      if (!validNative(native)) throw new Error("no module for the system's permission");
      if (!native[query](resolve)) reject(new Error("the system wasn't asked"));
    });
    const status = await waitAtMost(timeoutMs, asked).catch(() => "");
    return answer(STATUSES.get(status) ?? "unknown");
  }

  const reading = shared(() => ask("getNotificationPermission", READ_TIMEOUT_MS));
  const requesting = shared(async () => {
    const known = await reading.run();
    return known.status === "not-determined" ? ask("requestNotificationPermission", REQUEST_TIMEOUT_MS) : known;
  });

  const tryOpen = (address: string): Promise<boolean> =>
    withinTime(SETTINGS_TIMEOUT_MS, openExternal(address), () => new Error("the settings don't open")).catch(
      () => false,
    );
  const openingSettings = shared(async () => {
    for (const address of SETTINGS_URLS) if (await tryOpen(address)) return true;
    return false;
  });
  const openingAppSettings = shared(async () => {
    const id = await bundleId().catch(() => undefined);
    return id !== undefined && /^[A-Za-z0-9.-]+$/.test(id) && tryOpen(`${SETTINGS_URLS[0]}?id=${id}`);
  });

  return {
    /** While the user is being asked, their answer is what everybody gets. */
    get: () => requesting.running ?? reading.run(),
    request: () => requesting.run(),
    openSettings: async () => isMac && openingSettings.run(),
    openAppSettings: async () => isMac && openingAppSettings.run(),
  };
}
