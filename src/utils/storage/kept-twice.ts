import { desktop } from "../desktop.ts";
import { pause } from "../pause.ts";
import { STORAGE_KEYS } from "./keys.ts";

/**
 * The browser takes local storage to the disk a second later, at busy times a minute. Whoever ends it by force or loses
 * power would lose what was written last; and where the disk stays full, the browser throws away all of it. So a copy goes
 * where writing can be awaited: into a file of the host, or, in a plain browser, into its database.
 */
const EDITION = STORAGE_KEYS.storageEdition;

/** What is found again by itself, and what nobody may find in a second place. */
const KEPT_ONCE: ReadonlySet<string> = new Set([
  EDITION,
  STORAGE_KEYS.session,
  STORAGE_KEYS.aiRefreshToken,
  STORAGE_KEYS.clientLogs,
  STORAGE_KEYS.cachedPeerIds,
  STORAGE_KEYS.recentLanEndpoints,
  STORAGE_KEYS.deviceLanHints,
  STORAGE_KEYS.workspaceAgentsByDevice,
  STORAGE_KEYS.chatScrollMemory,
  STORAGE_KEYS.meetingListByOwnerDevice,
  STORAGE_KEYS.sceneCategoryCovers,
  STORAGE_KEYS.sceneAlbumCovers,
  STORAGE_KEYS.appPreviews,
  STORAGE_KEYS.storageScans,
]);
/** What follows a point or colon tells whose it is. */
const isKeptTwice = (key: string) => !KEPT_ONCE.has(/^[^.:]+:?/.exec(key)?.[0] ?? "");

/** A long text would keep the disk busy with each letter, so the next copy waits: 0.2 s with a million of them. */
const CHARS_PER_MS = 5000;

type Values = Record<string, string | null>;

/** Stands in both places. A smaller one in local storage tells that its last changes are gone. */
export const editionHere = (): number => Number(localStorage.getItem(EDITION)) || 0;

/** Everything that is kept twice, as it stands here, also what doesn't. */
export const valuesToKeep = (): Values =>
  valuesOf([...Object.values(STORAGE_KEYS), ...Object.keys(localStorage)].filter(isKeptTwice));
const valuesOf = (keys: Iterable<string>) =>
  Object.fromEntries(Array.from(keys, (key) => [key, localStorage.getItem(key)]));

/**
 * Puts everything back as it was in the copy, and tells of each change. What goes makes room for what comes; and where there
 * is none for one entry, the page starts all the same and has the others.
 */
export function putBack(
  copy: { edition: number; values: Values },
  tell?: (key: string, oldValue: string | null, newValue: string | null) => void,
): void {
  const entries = Object.entries({ [EDITION]: String(copy.edition), ...copy.values });
  for (const [key, value] of [...entries.filter(([, kept]) => kept === null), ...entries]) {
    const before = localStorage.getItem(key);
    if (value === before) continue;
    try {
      if (value === null) localStorage.removeItem(key);
      else localStorage.setItem(key, value);
    } catch (error) {
      console.warn(`[storage] "${key}" can't come back:`, error);
      continue;
    }
    tell?.(key, before, value);
  }
}

let inDatabase: ((edition: number) => Promise<void>) | undefined;
let isRead: Promise<void> | undefined;
/**
 * For a plain browser: takes all that is kept twice to the disk. Until `read` has settled the copy of the last page still
 * counts, and a new edition here would hide that it is the newer one.
 */
export function keepCopiesWith(keep: typeof inDatabase, read: Promise<void>): void {
  inDatabase = keep;
  isRead = read;
}

const inHost = () => desktop()?.pageStorage?.keep;

const changed = new Set<string>();
let last: Promise<void> = Promise.resolve();
let lastHost: ReturnType<typeof inHost>;
/** A copy that hasn't looked at the entries yet. */
let next: Promise<void> | undefined;
let lastLength = 0;
let isFirst = true;

async function copy(): Promise<void> {
  await isRead;
  // In the same moment a text leaves its draft and becomes a message. Half of that would show it twice.
  await pause(lastLength / CHARS_PER_MS);
  next = undefined;
  const values = valuesOf(changed);
  const edition = editionHere() + (changed.size > 0 ? 1 : 0);
  changed.clear();
  lastLength = Object.values(values).join("").length;
  try {
    localStorage.setItem(EDITION, String(edition));
  } catch {
    // A full storage is one more reason for the copy.
  }
  const keepInHost = inHost();
  if (!keepInHost) return inDatabase?.(edition);
  // What the page before has written in its last moment may not have reached the host.
  if (isFirst) keepInHost(edition, valuesToKeep(), true).catch(() => {});
  isFirst = false;
  await keepInHost(edition, values);
}

/**
 * Settles when all that was stored by now is surely on the disk, and fails when it can't get there. What a later start
 * must know is stored first; then this is awaited, and only then the request leaves.
 */
export function onDisk(): Promise<void> {
  const host = inHost();
  if (!host && !inDatabase) return Promise.resolve();
  // One that is gone never answers, and nobody may wait for it.
  if (host !== lastHost) {
    lastHost = host;
    last = Promise.resolve();
    next = undefined;
  }
  next ??= last = last.catch(() => {}).then(copy);
  return next;
}

export function changeOf(key: string): void {
  if (!isKeptTwice(key)) return;
  changed.add(key);
  onDisk().catch(() => {});
}

/** Before anything of the page looks there. */
export function restoreLost(): void {
  const lost = desktop()?.pageStorage?.lost?.(editionHere());
  if (!lost) return;
  console.warn("[storage] what the browser has lost comes back");
  putBack(lost);
}
