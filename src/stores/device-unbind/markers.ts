import { finite, flag, list, mapped, oneOf, optional, or, type ReadBy, record, text } from "#shared/readers.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import { getRegion, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";

const word = (most: number) => mapped(text(), (given) => (given.trim().length <= most && given.trim()) || undefined);

const marker = record({
  version: or(finite, 1),
  operation_id: word(128),
  binding_id: word(256),
  device_sn: word(128),
  owner_scope: word(512),
  /** Whose cloud has the binding. The same account may exist in both. */
  region: optional(word(32)),
  /** Where the device can be asked without being connected. */
  board_endpoint: optional(word(2048)),
  /** It may have dropped its owner by now. */
  board_post_dispatched: optional(flag),
  phase: oneOf("BOARD_PENDING", "CLOUD_DELETE_PENDING", "LOCAL_FINALIZE_PENDING"),
  updated_at: or(finite, 0),
});
/** How far a device has been removed from its account. It outlives page and application. */
export type DeviceUnbindMarker = ReadBy<typeof marker>;

const KEY = STORAGE_KEYS.deviceUnbinds;

function readAll(): DeviceUnbindMarker[] {
  const stored = storage.readObject(KEY);
  return (stored.kind === "ok" && list(marker, 100)(stored.value)) || [];
}

const isSame = (one: DeviceUnbindMarker, other: DeviceUnbindMarker) =>
  one.owner_scope === other.owner_scope && one.operation_id === other.operation_id;

/** All windows write the one list. */
const change = (edit: (markers: DeviceUnbindMarker[]) => DeviceUnbindMarker[]) =>
  inTurnAmongWindows("morvane-device-unbinds", async () => {
    const markers = edit(readAll());
    if (markers.length) storage.setObject(KEY, markers);
    else storage.delete(KEY);
  });

/** Earlier versions didn't note the region. */
const isOwn = ({ owner_scope, region = getRegion() }: Pick<DeviceUnbindMarker, "owner_scope" | "region">): boolean =>
  owner_scope !== "" && owner_scope === tokenStorage.getUserSub() && region === getRegion();

/** Fails for an account that isn't signed in here now. */
export function requireOwner(given: Parameters<typeof isOwn>[0]): void {
  if (!isOwn(given)) throw new Error("DEVICE_UNBIND_OWNER_REQUIRED");
}

/**
 * Settles when it would outlive everything: only then the request leaves that it tells of. A removal that couldn't even begin
 * leaves no marker, or a later start would go on with what the user was told had failed.
 */
export async function saveMarker(given: DeviceUnbindMarker): Promise<DeviceUnbindMarker> {
  requireOwner(given);
  const saved = { ...given, updated_at: Date.now() };
  let isFirst = false;
  await change((markers) => {
    const others = markers.filter((one) => !isSame(one, saved));
    isFirst = others.length === markers.length;
    return [saved, ...others];
  });
  await storage.onDisk().catch(async (error: unknown) => {
    if (isFirst) await removeMarker(saved);
    throw error;
  });
  return saved;
}

export const removeMarker = (gone: DeviceUnbindMarker): Promise<void> =>
  change((markers) => markers.filter((one) => !isSame(one, gone)));

/** The removals that the signed-in account has begun. */
export const begunRemovals = (): DeviceUnbindMarker[] => readAll().filter(isOwn);

type Bound = Pick<DeviceBinding, "id" | "device_sn">;
const isOf = (marker: DeviceUnbindMarker, { id, device_sn: sn }: Bound): boolean =>
  marker.binding_id === id.trim() && snMatches(marker.device_sn, sn);

/** The removal of a device from the account. One that was set up anew since then is bound anew, and stays. */
export const markerOf = (binding: Bound): DeviceUnbindMarker | undefined =>
  begunRemovals().find((one) => isOf(one, binding));

/** Drops removals of devices that the account lists, but only under another binding. */
export async function forgetOutdatedRemovals(listed: readonly Bound[]): Promise<void> {
  for (const marker of begunRemovals()) {
    const same = listed.filter(({ device_sn: sn }) => snMatches(sn, marker.device_sn));
    // A binding without a number may be any.
    const isOther = (binding: Bound) => binding.id.trim() !== "" && !isOf(marker, binding);
    if (same.length && same.every(isOther)) await removeMarker(marker);
  }
}
