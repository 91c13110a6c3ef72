import { canonicalSn } from "#shared/device-serial.ts";
import { isRecord } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** Where it stands what a device has counted last. */
export const storageScanKey = (deviceSn: string): string => STORAGE_KEYS.storageScans + (canonicalSn(deviceSn) ?? "");

/** After something has taken or freed room: the device counts anew when somebody next looks. */
export function clearStorageBreakdownCache(deviceSn: string): void {
  const key = storageScanKey(deviceSn);
  const last = storage.getObject(key);
  // Meanwhile the old figures are better than none.
  if (isRecord(last)) storage.keep(key, { ...last, scannedAt: 0 });
}
