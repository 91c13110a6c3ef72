import { build } from "#src/constants/build.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";
import { createClientLogEntry } from "./entries.ts";
import { type ClientLogScope, followClientLog, takeLoggedLines } from "./index.ts";
import { type ClientLogSnapshot, emptyBucket, ownerOf, readLog, snapshotOf, storedLog, withEntries } from "./record.ts";

const WRITE_AFTER_MS = 3000;
const IDLE_MS = 2000;
const KEY = STORAGE_KEYS.clientLogs;

/** All windows write into one log, one after the other. */
const inTurn = <T>(work: () => T): Promise<T> => inTurnAmongWindows("morvane-client-logs", async () => work());

/** Writes down what has been noted since. Nothing of somebody who has signed out meanwhile is written any more. */
export function flushClientLog(): Promise<void> {
  return inTurn(() => {
    const owner = tokenStorage.getUserSub();
    const lines = takeLoggedLines().filter(({ scope }) => scope.ownerId === owner);
    if (!owner || !lines.length) return;
    const now = Date.now();
    let log = readLog(storage.getString(KEY), owner, now);
    for (const [sn, ofDevice] of Map.groupBy(lines, ({ scope }) => scope.deviceSn)) {
      const entries = ofDevice.flatMap(
        ({ level, category, event, data, at }) => createClientLogEntry(level, category, event, data, at) ?? [],
      );
      log = withEntries(log, sn, entries, now);
    }
    storage.keep(KEY, storedLog(log));
  });
}

/** Leaves nothing of anybody but the one who is signed in. */
export const forgetOtherLogs = (): Promise<void> =>
  inTurn(() => {
    const stored = storage.getString(KEY);
    if (stored !== null && ownerOf(stored) !== tokenStorage.getUserSub()) storage.delete(KEY);
  });

function getClientLogInstallId(): string {
  const known = storage.getString(STORAGE_KEYS.clientLogInstallId) ?? "";
  if (/^[\w-]{8,64}$/.test(known)) return known;
  const made = crypto.randomUUID();
  storage.keep(STORAGE_KEYS.clientLogInstallId, made);
  return made;
}

/** The log as it is now, with all that this window has noted. */
export async function clientLogSnapshot({ ownerId, deviceSn }: ClientLogScope): Promise<ClientLogSnapshot> {
  await flushClientLog();
  const now = Date.now();
  const bucket = readLog(storage.getString(KEY), ownerId, now).devices[deviceSn] ?? emptyBucket(now);
  const platform = desktop()?.platform ?? "web";
  const about = { client_id: getClientLogInstallId(), platform, app_version: build.version, device_sn: deviceSn };
  return snapshotOf(bucket, about, now);
}

/** Writes a while after something was noted, when the page has nothing else to do. */
export function writeClientLog(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const write = () => {
    timer = undefined;
    void flushClientLog();
  };
  const whenIdle = () =>
    "requestIdleCallback" in globalThis ? requestIdleCallback(write, { timeout: IDLE_MS }) : write();
  const hear = () => {
    timer ??= setTimeout(whenIdle, WRITE_AFTER_MS);
  };
  followClientLog(hear);
  return () => {
    clearTimeout(timer);
    followClientLog(() => {});
    void flushClientLog();
  };
}
