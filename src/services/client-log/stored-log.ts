import { waitAtMost } from "#shared/within-time.ts";
import { snMatches } from "#shared/device-serial.ts";
import { build } from "#src/constants/build.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { whenIdle } from "#src/utils/when-idle.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { takeForThisWindow } from "#src/utils/window-locks.ts";
import { createClientLogEntry } from "./entries.ts";
import { type ClientLogScope, followClientLog, takeLoggedLines } from "./index.ts";
import {
  type ClientLogSnapshot,
  emptyBucket,
  joined,
  joinedLogs,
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
/** So long a window may need to say what it has noted. */
const ANSWER_MS = 1000;
const LEFT_BEHIND_MS = 3_600_000;
const KEY = STORAGE_KEYS.clientLogs;

const isPart = (key: string) => key === KEY || key.startsWith(`${KEY}.`);
const allKeys = () => storage.keys().filter(isPart);

/**
 * What one window stores is known to the others a moment later, so each has a part of the log to itself. It goes on with
 * the part of a window that is closed.
 */
async function takeOwnKey(): Promise<string> {
  if (!hasLocks()) return takeNewKey();
  for (let at = 0; ; at++) {
    const key = at ? `${KEY}.${at}` : KEY;
    if (await takeForThisWindow(key)) return key;
  }
}
let ownKey: Promise<string> | undefined;

/** Pages that came without encryption have no locks, and can't know whose window is closed. */
const hasLocks = () => Boolean(navigator.locks as LockManager | null | undefined);

/** Nobody else has it. What no window has written to for long goes on in it. */
function takeNewKey(): string {
  const key = `${KEY}.${Math.random().toString(36).slice(2)}`;
  const [owner, now] = [tokenStorage.getUserSub(), Date.now()];
  if (!owner) return key;
  const parts = allKeys().map((other) => ({ other, log: readLog(storage.getString(other), owner, now) }));
  const isLeft = ({ log }: (typeof parts)[0]) =>
    Object.values(log.devices).every(({ updated_at }) => updated_at < now - LEFT_BEHIND_MS);
  const left = parts.filter(isLeft);
  const log = left.reduce((all, part) => joinedLogs(all, part.log, now), readLog(null, owner, now));
  if (left.length && storage.keep(key, storedLog(log))) storage.deleteMany(left.map(({ other }) => other));
  return key;
}

/** What this window has written last, or found no room for. As long as `text` stands there, it needn't be read again. */
let written: { text: string | null; log: LogRecord } | undefined;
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
  written = { text: storage.keep(key, text) ? text : storage.getString(key), log };
}

type Word = { asks: string } | { answers: string; key: string; text: string } | { forgets: string };
const otherWindows = windowChannel<Word>("morvane_client_logs");

/** What other windows have noted until now. In the storage it stands some time later. */
async function partsOfOthers(): Promise<ReadonlyMap<string, string>> {
  const own = await ownKey;
  const parts = new Map<string, string>();
  const { held = [] } = hasLocks() ? await navigator.locks.query() : {};
  const names = hasLocks() ? held.flatMap(({ name }) => name ?? []) : allKeys();
  const open = new Set(names.filter((name) => isPart(name) && name !== own));
  if (!open.size) return parts;
  const { promise: all, resolve } = Promise.withResolvers<void>();
  const asks = String(Math.random());
  const off = otherWindows.hear((word) => {
    if (!("answers" in word) || word.answers !== asks) return;
    parts.set(word.key, word.text);
    open.delete(word.key);
    if (!open.size) resolve();
  });
  otherWindows.tell({ asks });
  await waitAtMost(ANSWER_MS, all);
  off();
  return parts;
}

async function answerOthers(word: Word): Promise<void> {
  if ("forgets" in word) return forgetIn([await (ownKey ??= takeOwnKey())], word.forgets);
  if (!("asks" in word)) return;
  await flushClientLog();
  const key = await (ownKey ??= takeOwnKey());
  const owner = tokenStorage.getUserSub();
  const text = owner ? storedLog(ownLog(key, owner, Date.now())) : "";
  otherWindows.tell({ answers: word.asks, key, text });
}

/** Leaves nothing of anybody but the one who is signed in. */
export function forgetOtherLogs(): void {
  const owner = tokenStorage.getUserSub();
  storage.deleteMany(allKeys().filter((key) => !owner || ownerOf(storage.getString(key) ?? "") !== owner));
}

/** Leaves nothing of a device that the account has given away. */
export async function forgetDeviceLog(deviceSn: string): Promise<void> {
  otherWindows.tell({ forgets: deviceSn });
  await forgetIn(allKeys(), deviceSn);
}

async function forgetIn(keys: readonly string[], deviceSn: string): Promise<void> {
  await flushClientLog();
  const owner = tokenStorage.getUserSub();
  if (!owner) return;
  for (const key of keys) {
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

/** The log as it is now, with all that the windows have noted. */
export async function clientLogSnapshot({ ownerId, deviceSn }: ClientLogScope): Promise<ClientLogSnapshot> {
  await flushClientLog();
  const [own, others] = [await ownKey, await partsOfOthers()];
  const now = Date.now();
  const logOf = (key: string) =>
    key === own ? ownLog(key, ownerId, now) : readLog(others.get(key) ?? storage.getString(key), ownerId, now);
  const bucket = [...new Set([...allKeys(), ...others.keys(), own ?? KEY])]
    .flatMap((key) => logOf(key).devices[deviceSn] ?? [])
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
  const hear = (isUrgent: boolean) => {
    if (timer !== undefined && (isSoon || !isUrgent)) return;
    clearTimeout(timer);
    isSoon = isUrgent;
    timer = setTimeout(() => whenIdle(write, IDLE_MS), isUrgent ? WRITE_SOON_MS : WRITE_AFTER_MS);
  };
  followClientLog(hear);
  const off = otherWindows.hear((word) => void answerOthers(word));
  // From now on the others know of it.
  ownKey ??= takeOwnKey();
  return () => {
    off();
    clearTimeout(timer);
    followClientLog(() => {});
    void flushClientLog();
  };
}
