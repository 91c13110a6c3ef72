import { finite, openRecord, optional, type ReadBy } from "#shared/readers.ts";
import { sizeText } from "../size-text.ts";

/** Sizes are told in the units in which the device counts its own. */
export type DisplayBase = 1000 | 1024;

export function formatStorageBytes(bytes: number, displayBase?: number): string {
  const base = displayBase === 1024 ? 1024 : 1000;
  if (!Number.isFinite(bytes) || bytes <= 0) return sizeText(0, 0, "MB");
  const [power, unit, whole]: [number, string, number] =
    bytes >= base ** 4 ? [4, "TB", 100] : bytes >= base ** 3 ? [3, "GB", 100] : [2, "MB", 10];
  const value = bytes / base ** power;
  return sizeText(value, value >= whole || value < 0.05 ? 0 : 1, unit);
}

export const storageBlock = openRecord({
  used_bytes: optional(finite),
  total_bytes: optional(finite),
  hardware_total_bytes: optional(finite),
  display_base: optional(finite),
});
export type StorageBlock = ReadBy<typeof storageBlock>;
export type EntryStorage = { usedBytes: number; totalBytes: number; displayBase: DisplayBase };

const GB = 1e9;
const SOLD_SIZES = [32, 64, 128, 256, 512, 1000, 2000, 3000, 4000, 6000, 8000, 10_000, 12_000, 16_000, 20_000, 24_000];

/** What is written on the drive whose file system is so large. */
export function inferHardwareStorageCapacity(fileSystemBytes: number): number {
  if (!(fileSystemBytes > 0)) return 0;
  return (SOLD_SIZES.find((size) => size * GB >= fileSystemBytes) ?? fileSystemBytes / GB) * GB;
}

export function deriveEntryStorage(block: StorageBlock | undefined): EntryStorage | undefined {
  if (!block) return undefined;
  const { used_bytes = 0, total_bytes = 0, hardware_total_bytes, display_base } = block;
  const tellsBase = display_base === 1000 || display_base === 1024;
  const totalBytes = hardware_total_bytes || (tellsBase ? total_bytes : inferHardwareStorageCapacity(total_bytes));
  if (!(totalBytes > 0)) return undefined;
  return { usedBytes: Math.min(used_bytes, totalBytes), totalBytes, displayBase: display_base === 1024 ? 1024 : 1000 };
}

export const USER_BUCKET_ORDER = ["image", "video", "audio", "document", "other"] as const;
export type StorageKey = (typeof USER_BUCKET_ORDER)[number] | "recycle" | "system";
export type StorageBuckets = Readonly<Record<string, { size?: number | undefined } | undefined>>;
export type StorageCategory = { key: StorageKey; bytes: number };

type Composed = { buckets: StorageBuckets; recycleBytes: number; usedBytes: number; totalBytes: number };

/** Whatever is used and neither a file of the user nor in the recycle bin belongs to the system. */
export function composeStorageCategories(of: Composed): StorageCategory[] {
  const { buckets, recycleBytes, usedBytes, totalBytes } = of;
  if (!Number.isFinite(totalBytes) || totalBytes <= 0) return [];
  const own = USER_BUCKET_ORDER.map((key) => ({ key, bytes: Math.max(0, buckets[key]?.size ?? 0) }));
  const recycle = Math.max(0, recycleBytes);
  const known = own.reduce((sum, { bytes }) => sum + bytes, recycle);
  return [...own, { key: "recycle", bytes: recycle }, { key: "system", bytes: Math.max(0, usedBytes - known) }];
}
