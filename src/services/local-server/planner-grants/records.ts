import { snMatches } from "#shared/device-serial.ts";
import { count, filledText, list, mapped, optional, record, text, within, type ReadBy } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MOST_RECORDS = 64;
const LONGEST_STORE = 131_072;
/** The tokens of older grants are long dead. */
const KEPT_MS = 90 * 86_400_000;

/** An address at which a device can be asked: nothing but scheme, host, port and path. */
export function isValidDeviceUrl(address: unknown): address is string {
  if (typeof address !== "string" || address.length > 512 || !URL.canParse(address)) return false;
  const { protocol, hostname, username, password } = new URL(address);
  return /^https?:$/.test(protocol) && hostname !== "" && !username && !password && !/[?#]/.test(address);
}

const revokeRecord = record({
  deviceUrl: mapped(text(512), (address) => (isValidDeviceUrl(address) ? address : undefined)),
  deviceSn: filledText(128),
  grantId: filledText(64),
  /** Revokes the grant without any other credential. */
  revokeSecret: filledText(128),
  authGeneration: optional(within(1, Number.MAX_SAFE_INTEGER)),
  createdAt: count,
});
/** What it takes to revoke one grant on its device. */
export type RevokeRecord = ReadBy<typeof revokeRecord>;
export const readRevokeRecord = revokeRecord;

const isSameGrant = (a: RevokeRecord, b: RevokeRecord) => a.grantId === b.grantId && snMatches(a.deviceSn, b.deviceSn);
const hasSameSecret = (a: RevokeRecord, b: RevokeRecord) => isSameGrant(a, b) && a.revokeSecret === b.revokeSecret;
const isSameVersion = (a: RevokeRecord, b: RevokeRecord) => isSameGrant(a, b) && a.authGeneration === b.authGeneration;

export const withoutVersionsOf = (records: RevokeRecord[], gone: RevokeRecord[]): RevokeRecord[] =>
  records.filter((record) => !gone.some((other) => isSameVersion(other, record)));

/** The newest record of a grant counts. Of two equally new ones with different secrets nobody knows which is right. */
export function mergeRecord(records: RevokeRecord[], added: RevokeRecord): RevokeRecord[] {
  const same = records.filter((record) => isSameGrant(record, added));
  const newest = Math.max(...same.map(({ createdAt }) => createdAt));
  if (added.createdAt < newest) return records;
  const others = records.filter((record) => !isSameGrant(record, added));
  const equals = same.filter((record) => record.createdAt === added.createdAt && !hasSameSecret(record, added));
  return [...others, ...equals, added];
}

type Store = "plannerGrants" | "plannerGrantRevokes";

/** Fails rather than forget a grant. */
export function readRecords(store: Store, now: number): RevokeRecord[] {
  const stored = storage.getString(STORAGE_KEYS[store]) ?? "[]";
  if (stored.length > LONGEST_STORE) throw new Error("PLANNER_GRANT_STORE_OVERFLOW");
  const records = (list(revokeRecord)(storage.getObject(STORAGE_KEYS[store])) ?? []).filter(
    ({ createdAt }) => now - createdAt < KEPT_MS,
  );
  if (isTooMany(records)) throw new Error("PLANNER_GRANT_STORE_OVERFLOW");
  return records;
}

export function writeRecords(store: Store, records: RevokeRecord[]): void {
  // It couldn't be read any more.
  if (isTooMany(records)) throw new Error("PLANNER_GRANT_STORE_OVERFLOW");
  storage.setObject(STORAGE_KEYS[store], records);
}

export const isTooMany = (records: RevokeRecord[]): boolean => records.length > MOST_RECORDS;
