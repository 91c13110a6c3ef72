import { finite, optional, record, text, type ReadBy } from "#shared/readers.ts";
import { Listeners } from "#shared/listeners.ts";
import { getRegion, regionIdentityGatewayUrl, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const failure = record({
  attemptId: text(512),
  /** In seconds. */
  takenAt: finite,
  /** What the user reads. */
  reason: text(4096),
  snapshotId: optional(text(512)),
});
export type SnapshotFailure = ReadBy<typeof failure>;

const outcome = record({ targetId: text(512), completedAt: finite, failure: optional(failure) });
type SnapshotOutcome = ReadBy<typeof outcome>;

/** What can't be read whole says nothing: a failure that is damaged mustn't become a success. */
function outcomeIn(value: unknown): SnapshotOutcome | undefined {
  const read = outcome(value);
  return read && (value as SnapshotOutcome).failure !== undefined && !read.failure ? undefined : read;
}

export type SnapshotTargetHistory = {
  latestFailed: boolean;
  latestFailure?: SnapshotFailure | undefined;
  /** Newest first. */
  failures: readonly SnapshotFailure[];
};
export type SnapshotHistory = Readonly<Record<string, SnapshotTargetHistory>>;

const MAX_FAILURES_PER_SCOPE = 50;
const PREFIX = STORAGE_KEYS.snapshotFailures;

/** Written by this page, and maybe not yet in a storage that is full. */
const written = new Map<string, SnapshotOutcome>();
const listeners = new Listeners();
let lastStamp = 0;
let edition = 0;
const changed = () => {
  edition++;
  listeners.tell();
};

/** What belongs to this account and this device; undefined while there is none. */
export function snapshotHistoryScope(deviceSn: string | null | undefined): string | undefined {
  const account = tokenStorage.getUserSub();
  if (!account || !deviceSn) return undefined;
  return `${PREFIX}${JSON.stringify([getRegion(), regionIdentityGatewayUrl(), account, deviceSn])}:`;
}

const stateKey = (scope: string, targetId: string) => scope + JSON.stringify([targetId]);
const failureKey = (scope: string, targetId: string, attemptId: string) =>
  scope + JSON.stringify([targetId, attemptId]);

/** All that is kept, newest first. What is kept no longer goes out of the storage. */
function readOutcomes(scope: string): Map<string, SnapshotOutcome> {
  const keys = new Set([...storage.keys(), ...written.keys()].filter((key) => key.startsWith(scope)));
  const all = [...keys].flatMap((key) => {
    const [stored, own] = [outcomeIn(storage.getObject(key)), written.get(key)];
    const counts = own && (!stored || own.completedAt >= stored.completedAt) ? own : stored;
    return counts ? [{ key, value: counts }] : [];
  });
  const kept = new Map<string, SnapshotOutcome>();
  const failures: [string, SnapshotOutcome][] = [];
  for (const { key, value } of all.toSorted((a, b) => b.value.completedAt - a.value.completedAt)) {
    const state = stateKey(scope, value.targetId);
    if (!kept.has(state)) kept.set(state, value);
    if (value.failure && key !== state && failures.length < MAX_FAILURES_PER_SCOPE) failures.push([key, value]);
  }
  for (const [key, value] of failures) kept.set(key, value);
  for (const key of keys) {
    if (kept.has(key)) continue;
    written.delete(key);
    storage.delete(key);
  }
  for (const [key, value] of kept) {
    if (outcomeIn(storage.getObject(key))?.completedAt !== value.completedAt) storage.keep(key, value);
  }
  return kept;
}

function writeOutcome(scope: string, targetId: string, failed?: SnapshotFailure): void {
  lastStamp = Math.max(Date.now(), lastStamp + 0.001);
  const key = failed ? failureKey(scope, targetId, failed.attemptId) : stateKey(scope, targetId);
  written.set(key, { targetId, completedAt: lastStamp, ...(failed && { failure: failed }) });
  readOutcomes(scope);
  changed();
}

export const recordSnapshotSuccess = (scope: string | undefined, targetId: string): void => {
  if (scope) writeOutcome(scope, targetId);
};

export function recordSnapshotFailure(
  scope: string | undefined,
  targetId: string,
  failed: Omit<SnapshotFailure, "attemptId">,
): void {
  if (scope) writeOutcome(scope, targetId, { ...failed, attemptId: failed.snapshotId ?? crypto.randomUUID() });
}

let known: { scope: string | undefined; edition: number; history: SnapshotHistory } | undefined;

/** How taking snapshots went lately, by folder. The same value until something has changed. */
export function readSnapshotHistory(scope: string | undefined): SnapshotHistory {
  if (known?.scope === scope && known?.edition === edition) return known.history;
  const history: Record<string, SnapshotTargetHistory> = {};
  for (const [key, { targetId, failure: failed }] of scope ? readOutcomes(scope) : []) {
    const before = history[targetId] ?? { latestFailed: failed !== undefined, latestFailure: failed, failures: [] };
    const isAttempt = failed && scope && key !== stateKey(scope, targetId);
    const failures = isAttempt
      ? [...before.failures, failed].toSorted((a, b) => b.takenAt - a.takenAt)
      : before.failures;
    history[targetId] = { ...before, failures };
  }
  known = { scope, edition, history };
  return history;
}

/** Tells of changes, also of those in other windows. */
export function subscribeSnapshotHistory(listener: () => void): () => void {
  const onStorage = ({ key, newValue }: StorageEvent) => {
    if (key !== null && !key.startsWith(PREFIX)) return;
    if (key === null) written.clear();
    else {
      const [own, other] = [written.get(key), outcomeIn(parsed(newValue))];
      if (own && other && other.completedAt >= own.completedAt) written.delete(key);
    }
    changed();
  };
  const off = listeners.add(listener);
  window.addEventListener("storage", onStorage);
  return () => {
    off();
    window.removeEventListener("storage", onStorage);
  };
}

function parsed(value: string | null): unknown {
  try {
    return JSON.parse(value ?? "");
  } catch {
    return undefined;
  }
}
