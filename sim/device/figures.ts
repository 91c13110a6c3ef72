import type { Device } from "./device.ts";
import { recycledEntries } from "./files/recycle-bin.ts";

const DRIVE = 2e12;
/** What the device itself takes up. */
const SYSTEM = 38.4e9;
const KINDS: Readonly<Record<number, string>> = { 1: "image", 2: "video", 3: "audio", 4: "document" };

/** The sizes of all files by their kind. */
export async function bucketsOf({ files }: Device): Promise<Record<string, { size: number }>> {
  const buckets: Record<string, { size: number }> = {};
  for (const key of [...Object.values(KINDS), "other"]) buckets[key] = { size: 0 };
  for (const { size, file_type } of (await files.everything()).in("size"))
    buckets[KINDS[file_type] ?? "other"]!.size += size;
  return buckets;
}

/** How full the disk is. A test that leaves little room sees it here, too. */
export async function storageOf(device: Device) {
  const own = Object.values(await bucketsOf(device)).reduce((sum, { size }) => sum + size, 0);
  const recycled = (await recycledEntries(device.files)).reduce((sum, { size }) => sum + size, 0);
  const used_bytes = Number.isFinite(device.room) ? DRIVE - device.room : SYSTEM + own + recycled;
  return { used_bytes, total_bytes: DRIVE * 0.983, hardware_total_bytes: DRIVE, display_base: 1000 };
}
