import { isRecent } from "#src/utils/is-recent.ts";
import { Listeners } from "#shared/listeners.ts";
import { classifyConnectorFreshnessError, type ConnectorFreshnessError, ConnectorLimitError } from "./failures.ts";
import {
  type ConnectorFreshnessIdentity,
  connectorFreshnessIdentityKey,
  type ConnectorFreshnessResource,
  connectorFreshnessResourceKey,
} from "./keys.ts";
import { bytesOf, MAX_RESULT_BYTES, validateResourceShape } from "./limits.ts";

const MOST_ENTRIES = 64;
const MOST_BYTES = 1_048_576;
/** How long data counts as fresh, and how long it may then be shown while nothing confirms it. */
const FRESH_MS = 900_000;
const STALE_MS = 900_000;

type Status = "fresh" | "stale" | "failed" | "pending_confirmation";
type Item = Record<string, unknown>;

/** What screens see of a resource. Only "fresh" data may be acted on. */
export type ConnectorFreshnessSnapshot = {
  status: Status;
  data?: readonly Item[];
  lastSyncedAt?: number;
  error?: ConnectorFreshnessError;
};

type Entry = ConnectorFreshnessSnapshot & {
  resource: ConnectorFreshnessResource;
  requestGeneration: number;
  lastAccessedAt: number;
  /** Since when nothing has confirmed the data. */
  staleStartedAt?: number;
  snapshotBytes: number;
};

export type ConnectorFreshnessRequest = {
  identityKey: string;
  identityEpoch: number;
  resourceKey: string;
  requestGeneration: number;
};

/**
 * The last accepted result of everything that pages read of connectors, for one identity at a time. What was asked
 * under another identity, or before a later question, is dropped.
 */
export class ConnectorFreshnessStore {
  readonly #entries = new Map<string, Entry>();
  readonly #pending = new Map<string, string>();
  readonly #listeners = new Listeners();
  #identityKey: string | undefined;
  #identityEpoch = 0;
  #requestSerial = 0;
  #version = 0;
  #expiry: ReturnType<typeof setTimeout> | undefined;

  getVersion = (): number => this.#version;

  subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** Another identity begins with nothing. */
  activateIdentity(identity: ConnectorFreshnessIdentity): boolean {
    const key = connectorFreshnessIdentityKey(identity);
    if (key === this.#identityKey) return false;
    this.#become(key);
    return true;
  }

  clear(): void {
    this.#become(undefined);
  }

  begin(identity: ConnectorFreshnessIdentity, resource: ConnectorFreshnessResource): ConnectorFreshnessRequest {
    this.activateIdentity(identity);
    const key = connectorFreshnessResourceKey(resource);
    this.#expire(key);
    const requestGeneration = ++this.#requestSerial;
    const known = this.#entries.get(key) ?? { status: "failed" as const };
    this.#put(key, { ...known, resource, requestGeneration });
    return {
      identityKey: this.#identityKey ?? "",
      identityEpoch: this.#identityEpoch,
      resourceKey: key,
      requestGeneration,
    };
  }

  resolveSuccess(request: ConnectorFreshnessRequest, data: readonly Item[]): boolean {
    const before = this.#currentEntry(request);
    if (!before) return false;
    const { resourceKey: key } = request;
    const refused = validateResourceShape(before.resource, data);
    if (refused) return this.resolveFailure(request, refused);
    if (bytesOf(data) > MAX_RESULT_BYTES) {
      return this.resolveFailure(
        request,
        new ConnectorLimitError("Connector resource exceeds the in-memory size limit"),
      );
    }
    const now = Date.now();
    const isPending = this.#pending.has(key);
    const { resource, requestGeneration } = before;
    const fits = this.#put(key, {
      resource,
      requestGeneration,
      status: isPending ? "pending_confirmation" : "fresh",
      data,
      lastSyncedAt: now,
      ...(isPending && { staleStartedAt: before.staleStartedAt ?? now }),
    });
    if (fits) return true;
    this.#entries.set(key, before);
    const message = "Connector identity cache exceeds the in-memory size limit";
    return this.resolveFailure(request, new ConnectorLimitError(message));
  }

  resolveFailure(request: ConnectorFreshnessRequest, cause: unknown): boolean {
    const entry = this.#currentEntry(request);
    const error = classifyConnectorFreshnessError(cause);
    if (!entry || error.kind === "aborted") return false;
    const now = Date.now();
    const { data, staleStartedAt = now, ...rest } = entry;
    const isKept =
      (error.retryable || error.kind === "limit_exceeded") &&
      data !== undefined &&
      entry.lastSyncedAt !== undefined &&
      now - staleStartedAt < STALE_MS;
    const isPending = this.#pending.has(request.resourceKey) && error.retryable;
    this.#put(request.resourceKey, {
      ...rest,
      ...(isKept && { data }),
      status: isPending ? "pending_confirmation" : isKept ? "stale" : "failed",
      error,
      staleStartedAt,
    });
    return true;
  }

  /** Something about the resource has changed, and only a later reading can show it. */
  markPendingConfirmation(
    identity: ConnectorFreshnessIdentity,
    resource: ConnectorFreshnessResource,
    error?: unknown,
    confirmationId?: string,
  ): ConnectorFreshnessSnapshot {
    this.activateIdentity(identity);
    const key = connectorFreshnessResourceKey(resource);
    this.#expire(key);
    if (confirmationId !== undefined) this.#pending.set(key, confirmationId);
    const known = this.#entries.get(key);
    this.#put(key, {
      ...known,
      resource,
      status: "pending_confirmation",
      requestGeneration: ++this.#requestSerial,
      staleStartedAt: known?.staleStartedAt ?? Date.now(),
      ...(error !== undefined && { error: classifyConnectorFreshnessError(error) }),
    });
    return this.read(identity, resource) ?? { status: "pending_confirmation" };
  }

  resolveConfirmationSuccess(
    request: ConnectorFreshnessRequest,
    data: readonly Item[],
    confirmationId: string,
  ): boolean {
    const { resourceKey: key } = request;
    const isHeld = () => this.#pending.get(key) === confirmationId;
    if (!isHeld() || !this.resolveSuccess(request, data)) return false;
    const entry = this.#entries.get(key);
    if (!isHeld() || entry?.status !== "pending_confirmation") return false;
    this.#pending.delete(key);
    const { error: _error, staleStartedAt: _stale, ...confirmed } = entry;
    this.#put(key, { ...confirmed, status: "fresh" });
    return true;
  }

  clearPendingConfirmation(
    identity: ConnectorFreshnessIdentity,
    resource: ConnectorFreshnessResource,
    confirmationId: string,
  ): boolean {
    const key = connectorFreshnessResourceKey(resource);
    if (!this.#isActive(identity) || this.#pending.get(key) !== confirmationId) return false;
    this.#pending.delete(key);
    const entry = this.#entries.get(key);
    if (entry?.status === "pending_confirmation") this.#put(key, { ...entry, status: entry.data ? "stale" : "failed" });
    else this.#changed();
    return true;
  }

  evict(identity: ConnectorFreshnessIdentity, resource: ConnectorFreshnessResource): boolean {
    if (!this.#isActive(identity)) return false;
    const key = connectorFreshnessResourceKey(resource);
    this.#pending.delete(key);
    const had = this.#entries.delete(key);
    if (had) this.#changed();
    return had;
  }

  /** Listeners ask this, so it changes nothing. */
  read(
    identity: ConnectorFreshnessIdentity,
    resource: ConnectorFreshnessResource,
  ): ConnectorFreshnessSnapshot | undefined {
    const entry = this.#isActive(identity) && this.#entries.get(connectorFreshnessResourceKey(resource));
    return entry ? viewOf(entry) : undefined;
  }

  #isActive(identity: ConnectorFreshnessIdentity): boolean {
    return this.#identityKey !== undefined && connectorFreshnessIdentityKey(identity) === this.#identityKey;
  }

  #become(key: string | undefined): void {
    this.#identityKey = key;
    this.#identityEpoch++;
    this.#entries.clear();
    this.#pending.clear();
    this.#changed();
  }

  #currentEntry(request: ConnectorFreshnessRequest): Entry | undefined {
    const isCurrent = request.identityKey === this.#identityKey && request.identityEpoch === this.#identityEpoch;
    const entry = isCurrent ? this.#entries.get(request.resourceKey) : undefined;
    return entry?.requestGeneration === request.requestGeneration ? entry : undefined;
  }

  /** False when there is no room for the entry. */
  #put(key: string, next: Omit<Entry, "lastAccessedAt" | "snapshotBytes"> & Partial<Entry>): boolean {
    this.#entries.set(key, { ...next, lastAccessedAt: Date.now(), snapshotBytes: sizeOf(next) });
    const fits = this.#makeRoom(key);
    this.#changed();
    return fits;
  }

  #makeRoom(kept: string): boolean {
    let total = 0;
    for (const { snapshotBytes } of this.#entries.values()) total += snapshotBytes;
    const isFull = () => this.#entries.size > MOST_ENTRIES || total > MOST_BYTES;
    if (!isFull()) return true;
    const others = [...this.#entries].filter(([key]) => key !== kept && !this.#pending.has(key));
    for (const [key, { snapshotBytes }] of others.toSorted(([, a], [, b]) => a.lastAccessedAt - b.lastAccessedAt)) {
      if (!isFull()) return true;
      this.#entries.delete(key);
      total -= snapshotBytes;
    }
    if (!isFull()) return true;
    this.#entries.delete(kept);
    this.#pending.delete(kept);
    return false;
  }

  #expire(key: string): boolean {
    const before = this.#entries.get(key);
    if (!before?.data) return false;
    const now = Date.now();
    let entry: Entry = before;
    if (entry.status === "fresh" && entry.lastSyncedAt !== undefined && !isRecent(entry.lastSyncedAt, FRESH_MS, now)) {
      entry = { ...entry, status: "stale", staleStartedAt: Math.min(entry.lastSyncedAt + FRESH_MS, now) };
    }
    if (entry.staleStartedAt !== undefined && now - entry.staleStartedAt >= STALE_MS) {
      const { data: _data, ...rest } = entry;
      const status = entry.status === "pending_confirmation" ? entry.status : "failed";
      entry = { ...rest, status, snapshotBytes: sizeOf({ ...rest, status }) };
    }
    this.#entries.set(key, entry);
    return entry !== before;
  }

  #changed(): void {
    this.#scheduleExpiry();
    this.#version++;
    this.#listeners.tell();
  }

  #scheduleExpiry(): void {
    clearTimeout(this.#expiry);
    this.#expiry = undefined;
    const ends = [...this.#entries.values()].flatMap(({ data, status, lastSyncedAt, staleStartedAt }) => {
      if (!data) return [];
      if (status === "fresh") return lastSyncedAt === undefined ? [] : [lastSyncedAt + FRESH_MS];
      return staleStartedAt === undefined ? [] : [staleStartedAt + STALE_MS];
    });
    if (!ends.length) return;
    this.#expiry = setTimeout(
      () => {
        const changed = [...this.#entries.keys()].filter((key) => this.#expire(key));
        if (changed.length) this.#changed();
        else this.#scheduleExpiry();
      },
      // None lies farther away, whatever the clock says since it was set back.
      Math.min(Math.max(Math.min(...ends) - Date.now(), 0), FRESH_MS),
    );
  }
}

/** The data is counted once, however often the rest changes. */
const sizeOf = ({ data, ...rest }: ConnectorFreshnessSnapshot): number =>
  (data ? bytesOf(data) : 0) + bytesOf(viewOf(rest));

function viewOf({ status, data, lastSyncedAt, error }: ConnectorFreshnessSnapshot): ConnectorFreshnessSnapshot {
  return {
    status,
    ...(data && { data }),
    ...(lastSyncedAt !== undefined && { lastSyncedAt }),
    ...(error && { error }),
  };
}

/** The page's only one. */
export const connectorFreshnessStore = new ConnectorFreshnessStore();

/** The last reading of each resource that has begun. */
const newest = new Map<string, Promise<unknown>>();

/**
 * Loads and answers how things stand then. It never fails: the snapshot tells. Of several readings at once only the last one
 * counts, so whoever asked earlier waits for that.
 */
export async function loadConnectorFreshResource(
  identity: ConnectorFreshnessIdentity,
  resource: ConnectorFreshnessResource,
  loader: () => Promise<readonly Item[]>,
): Promise<ConnectorFreshnessSnapshot | undefined> {
  const request = connectorFreshnessStore.begin(identity, resource);
  const { resourceKey: key } = request;
  let last: Promise<unknown> = Promise.resolve()
    .then(loader)
    .then(
      (data) => connectorFreshnessStore.resolveSuccess(request, data),
      (error: unknown) => connectorFreshnessStore.resolveFailure(request, error),
    );
  newest.set(key, last);
  await last;
  for (let next = newest.get(key); next && next !== last; next = newest.get(key)) {
    last = next;
    await last;
  }
  if (newest.get(key) === last) newest.delete(key);
  return connectorFreshnessStore.read(identity, resource);
}
