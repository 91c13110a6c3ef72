import { canonicalSn } from "#shared/device-serial.ts";
import { constant, count, dictionary, or, readJson, record, type Reader, type ReadBy } from "#shared/readers.ts";
import { type Standing, standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import type { DeviceBinding } from "./binding.ts";

const MAX_CHARACTERS = 64 * 1024;
const MAX_OWNERS = 8;
const MAX_DEVICES = 64;
const MAX_NAME = 200;

const boundedName: Reader<string> = (value) =>
  typeof value === "string" ? Array.from(value.trim()).slice(0, MAX_NAME).join("").trimEnd() || undefined : undefined;

const names = dictionary(record({ name: boundedName, revision: count }));
const nameCache = record({
  version: constant(1),
  /** Orders the writes of all windows. */
  revision: count,
  owners: dictionary(record({ updatedAt: or(count, 0), names })),
});
/** The last names that were seen of each account's devices. */
type DeviceNameCache = ReadBy<typeof nameCache>;
type Names = ReadBy<typeof names>;

/** What the cache held before somebody asked the cloud or a device for names. */
export type DeviceNameCacheRead = { standing: Standing; owner: string; names: Names };

const currentOwner = () => tokenStorage.getUserSub() ?? "";

function readCache(): DeviceNameCache {
  const empty: DeviceNameCache = { version: 1, revision: 0, owners: {} };
  const json = storage.getString(STORAGE_KEYS.deviceNamesByOwner) ?? "";
  return (json.length <= MAX_CHARACTERS && readJson(json, nameCache)) || empty;
}

/** Only entries that the cache can have written count. */
const namesOf = ({ owners, revision }: DeviceNameCache, owner: string): Names =>
  Object.fromEntries(
    Object.entries((Object.hasOwn(owners, owner) && owners[owner]?.names) || {}).filter(
      ([serial, entry]) => canonicalSn(serial) === serial && entry.revision > 0 && entry.revision <= revision,
    ),
  );

export function captureDeviceNameCache(): DeviceNameCacheRead {
  const owner = currentOwner();
  const standing = standingNow();
  try {
    return { standing, owner, names: namesOf(readCache(), owner) };
  } catch {
    return { standing, owner, names: {} };
  }
}

/**
 * Keeps a name that was read after `read` was taken and answers the name that now holds. A name that another window
 * stored meanwhile is newer and stays; the user's own `rename` always counts.
 */
export function saveDeviceNameCache(
  read: DeviceNameCacheRead | undefined,
  serial: string,
  name: string,
  rename = false,
): string | undefined {
  const sn = canonicalSn(serial);
  if (!sn || !read?.owner || read.owner !== currentOwner() || read.standing.isOver()) return undefined;
  try {
    const cache = readCache();
    const known = namesOf(cache, read.owner);
    const stored = known[sn];
    const given = boundedName(name);
    if (!given || (!rename && (stored?.revision !== read.names[sn]?.revision || stored?.name === given))) {
      return stored?.name;
    }
    const revision = cache.revision + 1;
    if (!Number.isSafeInteger(revision)) return stored?.name;
    const { [sn]: _replaced, ...others } = known;
    const entry = { updatedAt: Date.now(), names: newest(others, MAX_DEVICES - 1, ({ revision }) => revision) };
    entry.names[sn] = { name: given, revision };
    const { [read.owner]: _before, ...otherOwners } = cache.owners;
    const owners = newest(otherOwners, MAX_OWNERS - 1, ({ updatedAt }) => updatedAt);
    owners[read.owner] = entry;
    const json = JSON.stringify({ version: 1, revision, owners });
    if (json.length > MAX_CHARACTERS) return undefined;
    storage.setString(STORAGE_KEYS.deviceNamesByOwner, json);
    return given;
  } catch {
    return undefined;
  }
}

function newest<Entry>(entries: Record<string, Entry>, most: number, age: (entry: Entry) => number) {
  const sorted = Object.entries(entries).sort(([, a], [, b]) => age(b) - age(a));
  return Object.fromEntries(sorted.slice(0, most));
}

/** The binding under this name, or else under the one that was last seen. */
export function withCachedDeviceName(binding: DeviceBinding, name?: string): DeviceBinding {
  const shown = name ?? captureDeviceNameCache().names[canonicalSn(binding.device_sn) ?? ""]?.name;
  if (!shown) return binding;
  const { basic_snapshot: snapshot } = binding;
  return {
    ...binding,
    device_name: shown,
    ...(snapshot && { basic_snapshot: { ...snapshot, device_name: shown } }),
  };
}

/** The device isn't the account's any more. */
export function forgetDeviceName(serial: string): void {
  const owner = currentOwner();
  const cache = readCache();
  const sn = canonicalSn(serial);
  const entry = cache.owners[owner];
  if (!sn || !entry || !Object.hasOwn(entry.names, sn)) return;
  const { [sn]: _gone, ...names } = entry.names;
  const owners = { ...cache.owners, [owner]: { ...entry, names } };
  storage.setString(STORAGE_KEYS.deviceNamesByOwner, JSON.stringify({ ...cache, owners }));
}
