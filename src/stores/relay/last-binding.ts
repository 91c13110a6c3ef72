import { snMatches } from "#shared/device-serial.ts";
import { type DeviceBinding, keptBinding } from "#src/services/devices/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.lastBinding;

/** The device that was connected last, so that the next start needn't wait for the cloud. */
export function readLastBinding(): DeviceBinding | undefined {
  try {
    return keptBinding(storage.getObject(KEY));
  } catch {
    return undefined;
  }
}

/** Whether this computer remembers a device of the account. The workspace then opens without asking the cloud first. */
export function remembersDevice(): boolean {
  const owner = tokenStorage.getUserSub();
  return owner !== undefined && readLastBinding()?.user_id === owner;
}

export const persistLastBinding = (binding: DeviceBinding): boolean => storage.keep(KEY, binding);

export function forgetLastBinding(deviceSn: string): void {
  if (snMatches(readLastBinding()?.device_sn, deviceSn)) storage.delete(KEY);
}
