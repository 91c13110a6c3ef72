import { snMatches } from "#shared/device-serial.ts";
import { constant, isRecord, optional, record, text, within, type ReadBy } from "#shared/readers.ts";
import { type DeviceBinding, keptBinding } from "#src/services/devices/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.lastBinding;
/** A rename that the cloud hasn't confirmed yet is kept beside the device that it belongs to. */
const RENAME = "__local_device_name_mutation";

const pendingRename = record({
  revision: within(1, Number.MAX_SAFE_INTEGER),
  name: text(400),
  /** When the device had named itself last before the rename. */
  serverUpdatedAt: optional(text(64)),
  pending: constant(true),
});
export type PendingRename = ReadBy<typeof pendingRename>;

/** The device that was connected last, so that the next start needn't wait for the cloud. */
export function readLastBinding(): { binding: DeviceBinding; rename: PendingRename | undefined } | undefined {
  try {
    const stored = storage.getObject(KEY);
    const binding = keptBinding(stored);
    return binding && { binding, rename: isRecord(stored) ? pendingRename(stored[RENAME]) : undefined };
  } catch {
    return undefined;
  }
}

/** Whether this computer remembers a device of the account. The workspace then opens without asking the cloud first. */
export function remembersDevice(): boolean {
  const owner = tokenStorage.getUserSub();
  return owner !== undefined && readLastBinding()?.binding.user_id === owner;
}

export const persistLastBinding = (binding: DeviceBinding, rename?: PendingRename): boolean =>
  storage.keep(KEY, { ...binding, ...(rename && { [RENAME]: rename }) });

export function forgetLastBinding(deviceSn: string): void {
  if (snMatches(readLastBinding()?.binding.device_sn, deviceSn)) storage.delete(KEY);
}
