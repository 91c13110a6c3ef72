import { count, isRecord, readJson, type Reader } from "#shared/readers.ts";
import { type ClientLogEntry, createClientLogEntry } from "./entries.ts";

export const MOST_ENTRIES = 200;
const LONGEST_MS = 259_200_000;
const MOST_SNAPSHOT_BYTES = 131_072;
const MOST_DEVICES = 8;
const MOST_STORED = 600_000;

export type Bucket = { updated_at: number; dropped_count: number; entries: ClientLogEntry[] };
/** The log of one account, for each device. */
export type LogRecord = { version: 1; owner_id: string; devices: Record<string, Bucket> };

export type ClientLogSnapshot = {
  schema_version: 1;
  client_id: string;
  platform: string;
  app_version: string;
  device_sn: string;
  captured_at: string;
  dropped_count: number;
  entries: ClientLogEntry[];
};

/** What is stored is read as strictly as what is new: nothing else may ever leave. */
const entry: Reader<ClientLogEntry> = (value) =>
  isRecord(value)
    ? createClientLogEntry(
        value["level"],
        value["category"],
        value["event"],
        value["data"],
        Date.parse(String(value["timestamp"])),
      )
    : undefined;

function trimmed({ updated_at, dropped_count, entries }: Bucket, now: number): Bucket {
  const oldest = now - LONGEST_MS;
  const kept = entries.filter(({ timestamp }) => Date.parse(timestamp) >= oldest).slice(-MOST_ENTRIES);
  return { updated_at, dropped_count: dropped_count + entries.length - kept.length, entries: kept };
}

function bucketOf(value: unknown, now: number): Bucket | undefined {
  if (!isRecord(value) || !Array.isArray(value["entries"])) return undefined;
  const entries = value["entries"].flatMap((one) => entry(one) ?? []);
  const lost = value["entries"].length - entries.length;
  const bucket = trimmed(
    {
      updated_at: count(value["updated_at"]) ?? now,
      dropped_count: (count(value["dropped_count"]) ?? 0) + lost,
      entries,
    },
    now,
  );
  return bucket.entries.length || bucket.dropped_count ? bucket : undefined;
}

export const ownerOf = (stored: string): unknown =>
  readJson(stored, (value) => (isRecord(value) ? value["owner_id"] : undefined));

/** Somebody else's log, or one that can't be read, counts as none. */
export function readLog(stored: string | null, owner_id: string, now: number): LogRecord {
  const read = readJson(stored ?? "", (value) => (isRecord(value) ? value : undefined));
  const isOwn = read?.["version"] === 1 && read["owner_id"] === owner_id && isRecord(read["devices"]);
  const devices = isOwn ? (read["devices"] as Record<string, unknown>) : {};
  return {
    version: 1,
    owner_id,
    devices: Object.fromEntries(
      Object.entries(devices).flatMap(([sn, value]) => {
        const bucket = bucketOf(value, now);
        return bucket ? [[sn, bucket]] : [];
      }),
    ),
  };
}

export const emptyBucket = (now: number): Bucket => ({ updated_at: now, dropped_count: 0, entries: [] });

/** What two windows have written about a device. */
export function joined(one: Bucket, other: Bucket, now: number): Bucket {
  const entries = [...one.entries, ...other.entries].toSorted((a, b) => (a.timestamp < b.timestamp ? -1 : 1));
  return trimmed({ updated_at: now, dropped_count: one.dropped_count + other.dropped_count, entries }, now);
}

/** One log out of two of the same account. */
export function joinedLogs(one: LogRecord, other: LogRecord, now: number): LogRecord {
  const devices = { ...one.devices };
  for (const [sn, bucket] of Object.entries(other.devices))
    devices[sn] = joined(devices[sn] ?? emptyBucket(now), bucket, now);
  return { ...one, devices };
}

/** The log with further entries of a device. */
export function withEntries(log: LogRecord, sn: string, entries: ClientLogEntry[], now: number): LogRecord {
  const bucket = joined(log.devices[sn] ?? emptyBucket(now), { ...emptyBucket(now), entries }, now);
  return { ...log, devices: { ...log.devices, [sn]: bucket } };
}

/** As it is stored: the devices that were used last, and no more than a storage should give to it. */
export function storedLog(log: LogRecord): string {
  const newest = Object.entries(log.devices).toSorted(([, one], [, other]) => other.updated_at - one.updated_at);
  for (let most = Math.min(newest.length, MOST_DEVICES); ; most--) {
    const text = JSON.stringify({ ...log, devices: Object.fromEntries(newest.slice(0, most)) });
    if (most <= 1 || text.length <= MOST_STORED) return text;
  }
}

const bytes = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;

/** What goes to the device, or into a file. Of a log that is too long the oldest entries stay behind, and are counted. */
export function snapshotOf(
  bucket: Bucket,
  about: Pick<ClientLogSnapshot, "client_id" | "platform" | "app_version" | "device_sn">,
  now: number,
): ClientLogSnapshot {
  const { dropped_count, entries } = trimmed(bucket, now);
  const snapshot: ClientLogSnapshot = {
    schema_version: 1,
    ...about,
    app_version: about.app_version.slice(0, 64),
    captured_at: new Date(now).toISOString(),
    dropped_count,
    entries,
  };
  let left = bytes(snapshot);
  let from = 0;
  // One more figure in the count may make it a byte longer.
  while (left > MOST_SNAPSHOT_BYTES - 8 && from < entries.length) left -= bytes(entries[from++]) + 1;
  return from ? { ...snapshot, dropped_count: dropped_count + from, entries: entries.slice(from) } : snapshot;
}
