import { createHash } from "node:crypto";
import { mkdir, readdir } from "node:fs/promises";
import { dirname, posix } from "node:path";
import { rename } from "../../rename.ts";
import { type Device, keptFor } from "../device.ts";

/** Disks lie there while they are plugged in, each in a folder with its name. */
const PLUGGED = "/mnt";
/** What was pulled, and what waits to take the place of another disk. */
const PULLED = "/.pulled";

type Disks = {
  /** Where a disk is found under the name of another one, by the path. */
  swapped: Map<string, string>;
  busy: Set<string>;
};
const disksOf = keptFor((): Disks => ({ swapped: new Map(), busy: new Set() }));

export type DiskChange = "plug" | "pull" | "swap" | "busy" | "free";

const idOf = (name: string) => createHash("sha256").update(name).digest("hex").slice(0, 12).toUpperCase();

/** The disks that are plugged in, as the list of spaces has them. */
export async function pluggedDisks(device: Device) {
  const names = await readdir(device.files.realPath(PLUGGED) ?? "").catch(() => []);
  return names
    .toSorted((a, b) => (a < b ? -1 : 1))
    .map((name) => {
      const path = posix.join(PLUGGED, name);
      const label = disksOf(device).swapped.get(path) ?? name;
      const external = { uuid: idOf(label), storage_name: label, dev_path: `/dev/${idOf(name).toLowerCase()}` };
      return { path, name: label, external: { ...external, fs_type: "exfat", total_size: 64e9, used_size: 12e9 } };
    });
}

export const isBusyDisk = (device: Device, path: string): boolean => disksOf(device).busy.has(path);

/** As when somebody stands at the device. False when there is no such disk. */
export async function changeDisk(device: Device, how: DiskChange, name: string): Promise<boolean> {
  const { swapped, busy } = disksOf(device);
  const path = posix.join(PLUGGED, name);
  const move = async (from: string, to: string) => {
    const [old, place] = [device.files.realPath(from), device.files.realPath(to)];
    if (old === undefined || place === undefined) return false;
    await mkdir(dirname(place), { recursive: true });
    return rename(old, place).then(
      () => true,
      () => false,
    );
  };
  if (how === "busy") return busy.add(path).has(path);
  if (how === "free") return busy.delete(path);
  if (how === "plug") return move(posix.join(PULLED, name), path);
  if (how === "pull") {
    swapped.delete(path);
    return move(path, posix.join(PULLED, name));
  }
  // Another one at the same place, with nothing but a file that tells which it is.
  if (!(await move(path, posix.join(PULLED, name)))) return false;
  await mkdir(device.files.realPath(path) ?? "", { recursive: true });
  swapped.set(path, `Not ${name}`);
  return true;
}
