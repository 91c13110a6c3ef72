import { snMatches } from "#shared/device-serial.ts";
import { build } from "#src/constants/build.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { takeForThisWindow } from "#src/utils/window-locks.ts";
import { createClientLogEntry } from "./entries.ts";
import { type ClientLogScope, followClientLog, takeLoggedLines } from "./index.ts";
import {
  type ClientLogSnapshot,
  emptyBucket,
  joined,
  type LogRecord,
  ownerOf,
  readLog,
  snapshotOf,
  storedLog,
  withEntries,
} from "./record.ts";

/** An idle page notes a line every few seconds, and each writing takes the whole log to the disk. */
const WRITE_AFTER_MS = 30_000;
const WRITE_SOON_MS = 3000;
const IDLE_MS = 2000;
const KEY = STORAGE_KEYS.clientLogs;

const allKeys = () => storage.keys().filter((key) => key === KEY || key.startsWith(`${KEY}.`));

/**
 * What one window stores is known to the others a moment later, so each has a part of the log to itself. It goes on with
 * the part of a window that is closed.
 */
async function takeOwnKey(): Promise<string> {
  for (let at = 0; ; at++) {
    const key = at ? `${KEY}.${at}` : KEY;
    if (await takeForThisWindow(key)) return key;
  }
}
let ownKey: Promise<string> | undefined;

/** What this window has written last. As long as it still stands there, it needn't be read again. */
let written: { text: string; log: LogRecord } | undefined;
function ownLog(key: string, owner: string, now: number): LogRecord {
  const text = storage.getString(key);
  return written && written.text === text && written.log.owner_id === owner ? written.log : readLog(text, owner, now);
}

/** Writes down what has been noted since. Nothing of somebody who has signed out meanwhile is written any more. */
export async function flushClientLog(): Promise<void> {
  const key = await (ownKey ??= takeOwnKey());
  const owner = tokenStorage.getUserSub();
  const lines = takeLoggedLines().filter(({ scope }) => scope.ownerId === owner);
  if (!owner || !lines.length) return;
  const now = Date.now();
  let log = ownLog(key, owner, now);
  for (const [sn, ofDevice] of Map.groupBy(lines, ({ scope }) => scope.deviceSn)) {
    const entries = ofDevice.flatMap(
      ({ level, category, event, data, at }) => createClientLogEntry(level, category, event, data, at) ?? [],
    );
    log = withEntries(log, sn, entries, now);
  }
  const text = storedLog(log);
  written = storage.keep(key, text) ? { text, log } : undefined;
}

/** Leaves nothing of anybody but the one who is signed in. */
export function forgetOtherLogs(): void {
  const owner = tokenStorage.getUserSub();
  storage.deleteMany(allKeys().filter((key) => !owner || ownerOf(storage.getString(key) ?? "") !== owner));
}

/** Leaves nothing of a device that the account has given away. */
export async function forgetDeviceLog(deviceSn: string): Promise<void> {
  await flushClientLog();
  const owner = tokenStorage.getUserSub();
  if (!owner) return;
  for (const key of allKeys()) {
    const log = readLog(storage.getString(key), owner, Date.now());
    const kept = Object.entries(log.devices).filter(([sn]) => !snMatches(sn, deviceSn));
    storage.keep(key, storedLog({ ...log, devices: Object.fromEntries(kept) }));
  }
}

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
  const bucket = allKeys()
    .flatMap((key) => readLog(storage.getString(key), ownerId, now).devices[deviceSn] ?? [])
    .reduce((all, part) => joined(all, part, now), emptyBucket(now));
  const platform = desktop()?.platform ?? "web";
  const about = { client_id: getClientLogInstallId(), platform, app_version: build.version, device_sn: deviceSn };
  return snapshotOf(bucket, about, now);
}

/** Writes a while after something was noted, when the page has nothing else to do. */
export function writeClientLog(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isSoon = false;
  const write = () => {
    timer = undefined;
    void flushClientLog();
  };
  const whenIdle = () =>
    "requestIdleCallback" in globalThis ? requestIdleCallback(write, { timeout: IDLE_MS }) : write();
  const hear = (isUrgent: boolean) => {
    if (timer !== undefined && (isSoon || !isUrgent)) return;
    clearTimeout(timer);
    isSoon = isUrgent;
    timer = setTimeout(whenIdle, isUrgent ? WRITE_SOON_MS : WRITE_AFTER_MS);
  };
  followClientLog(hear);
  return () => {
    clearTimeout(timer);
    followClientLog(() => {});
    void flushClientLog();
  };
}
