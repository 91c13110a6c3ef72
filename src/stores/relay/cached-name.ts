import { bindingOf, type DeviceBinding } from "#src/services/devices/index.ts";
import { mergeConnectionFallbacks } from "./binding-hints.ts";
import { type DeviceRenames, nameSnapshot } from "./device-names.ts";
import { persistLastBinding, readLastBinding } from "./last-binding.ts";

/** A rename that an earlier page left before the cloud had confirmed it goes on. */
export function restoreRename(renames: DeviceRenames): void {
  const last = readLastBinding();
  if (last) renames.restore(last.binding.device_sn, last.rename);
}

/** The next start begins with the name that is shown now. True when that had to be written. */
export function persistResolvedDeviceNameToCache(devices: readonly DeviceBinding[], renames: DeviceRenames): boolean {
  const last = readLastBinding();
  const shown = bindingOf(devices, last?.binding.device_sn);
  if (!last || !shown) return false;
  const rename = renames.pendingOf(shown.device_sn);
  const isConfirmedSince = last.rename !== undefined && !rename;
  if (!isConfirmedSince && hasSameName(shown, last.binding)) return false;
  persistLastBinding(mergeConnectionFallbacks(shown, last.binding), rename);
  return true;
}

export function hasSameName(a: DeviceBinding, b: DeviceBinding): boolean {
  const [one, other] = [nameSnapshot(a), nameSnapshot(b)];
  return (
    a.device_name === b.device_name &&
    one.name === other.name &&
    (one.name === undefined || one.updatedAt === other.updatedAt)
  );
}
