import { snMatches } from "#shared/device-serial.ts";
import { waitAtMost } from "#shared/within-time.ts";
import { forgetIdentity } from "#src/services/account/index.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { forgetDeviceLog } from "#src/services/client-log/stored-log.ts";
import {
  type DeviceBinding,
  deleteExactDeviceBinding,
  forgetDeviceName,
  listBindings,
} from "#src/services/devices/index.ts";
import {
  LocalServerError,
  type LocalServerClient,
  forgetPlannerGrantsForDevice,
  revokePlannerGrantsForDevice,
} from "#src/services/local-server/index.ts";
import { closeRemoteAssistance } from "#src/services/remote-assistance/index.ts";
import { pause } from "#src/utils/pause.ts";
import { getRegion, tokenStorage } from "#src/utils/session/index.ts";
import { clearDeviceConnectionCache, useRelayStore } from "../relay/index.ts";
import { waitingFor } from "../waiting-here/index.ts";
import {
  askBoardToDropOwner,
  canTakePart,
  getBoardDeviceUnbindStatus,
  getBoardDeviceUnbindStatusFromEndpoint,
  hasNoOwner,
  normalizeBoardEndpoint,
} from "./board.ts";
import {
  begunRemovals,
  type DeviceUnbindMarker,
  forgetOutdatedRemovals,
  markerOf,
  removeMarker,
  requireOwner,
  saveMarker,
} from "./markers.ts";

export { begunRemovals, type DeviceUnbindMarker, markerOf } from "./markers.ts";

const LAST_TRY_MS = 3000;

/**
 * Removes a device from the account: the device drops its owner, the cloud forgets the device, this computer forgets
 * both. It goes on where it stopped, and fails where it can't go on now; the next call tries again. A rented device isn't
 * asked: the cloud keeps it, and it may stand still because its time is over. What support can reach is closed first: nobody
 * but its owner could do that. Only `isSupportLeft`, the user's own word, goes on where that can't be made sure.
 */
export async function unbindDevice(
  binding: DeviceBinding,
  client: LocalServerClient | undefined,
  { isSupportLeft = false } = {},
): Promise<void> {
  const known = markerOf(binding);
  // Nothing has begun as long as that fails. A device without its owner has nothing to wait for.
  if (!known || known.phase === "BOARD_PENDING") await shutSupportOut(binding.device_sn, isSupportLeft);
  let marker = known ?? (await begin(binding, client));
  if (marker.phase === "BOARD_PENDING") marker = await dropOwner(marker, client);
  if (marker.phase === "CLOUD_DELETE_PENDING") marker = await leaveCloud(marker);
  await forgetHere(marker);
}

async function shutSupportOut(deviceSn: string, isSupportLeft: boolean): Promise<void> {
  const closed = closeRemoteAssistance(deviceSn);
  if (isSupportLeft)
    return waitAtMost(
      LAST_TRY_MS,
      closed.catch(() => {}),
    );
  try {
    await closed;
  } catch (error) {
    // Without any line that says nothing about support.
    await listBindings();
    throw new Error("DEVICE_UNBIND_SUPPORT_UNCLEAR", { cause: error });
  }
}

/**
 * Once the device has dropped its owner, the rest goes on by itself after a restart: a device that the cloud has forgotten
 * is in no list any more, so no page leads there.
 */
export async function finishBegunRemovals(): Promise<void> {
  if (!begunRemovals().length) return;
  await listBindings().then(forgetOutdatedRemovals, (error: unknown) =>
    console.warn("[device-unbind] the devices can't be listed now:", error),
  );
  for (const { phase, binding_id: id, device_sn } of begunRemovals()) {
    if (phase === "BOARD_PENDING") continue;
    await unbindDevice({ id, device_sn, user_id: "" }, undefined).catch((error: unknown) =>
      console.warn("[device-unbind] a begun removal can't be finished now:", error),
    );
  }
}

/** Whether the device has dropped its owner already. Then nothing but the rest of the removal is left. */
export async function hasDroppedOwner(
  marker: DeviceUnbindMarker,
  client: LocalServerClient | undefined,
): Promise<boolean> {
  if (marker.phase !== "BOARD_PENDING") return true;
  return marker.board_post_dispatched === true && hasNoOwner(await boardStatus(marker, client));
}

/** Gives a begun removal up. False when the device has dropped its owner already. */
export async function keepDevice(marker: DeviceUnbindMarker, client: LocalServerClient | undefined): Promise<boolean> {
  if (await hasDroppedOwner(marker, client)) return false;
  await removeMarker(marker);
  return true;
}

async function begin(binding: DeviceBinding, client: LocalServerClient | undefined): Promise<DeviceUnbindMarker> {
  const owner = tokenStorage.getUserSub() ?? "";
  const { id, device_sn: sn } = binding;
  if (!id.trim() || !sn.trim() || !owner) throw new Error("DEVICE_UNBIND_INVALID_OPERATION");
  const marker = {
    version: 1,
    operation_id: crypto.randomUUID(),
    binding_id: id.trim(),
    device_sn: sn.trim(),
    owner_scope: owner,
    region: getRegion(),
    updated_at: 0,
  };
  if (isCloudHostDeviceBinding(binding)) {
    await requireExactBinding(binding);
    // It keeps its owner, and all that it has given out with him. It may stand still, so nothing waits for it.
    const reachable = client && snMatches(client.deviceSn, sn) ? client.baseUrl : undefined;
    revokePlannerGrantsForDevice(sn, reachable).catch((error: unknown) =>
      console.warn("[device-unbind] the device's grants can't be revoked:", error),
    );
    return saveMarker({ ...marker, phase: "CLOUD_DELETE_PENDING" });
  }
  if (!client || !snMatches(client.deviceSn, sn)) throw new Error("DEVICE_UNBIND_WRONG_CONNECTION");
  const endpoint = normalizeBoardEndpoint(client.baseUrl);
  await requireExactBinding(binding);
  if (!snMatches((await client.getDeviceInfo()).device_sn, sn)) throw new Error("DEVICE_UNBIND_WRONG_CONNECTION");
  const isReady = await getBoardDeviceUnbindStatus(client).then(canTakePart, (error: unknown) => {
    // Older ones can't drop their owner by themselves.
    if (error instanceof LocalServerError && error.httpStatus === 404) return false;
    throw error;
  });
  if (!isReady) throw new Error("DEVICE_UNBIND_BOARD_NOT_READY");
  return saveMarker({ ...marker, ...(endpoint && { board_endpoint: endpoint }), phase: "BOARD_PENDING" });
}

async function requireExactBinding({ id, device_sn: sn }: DeviceBinding): Promise<void> {
  const listed = await listBindings();
  const isListed = listed.some((one) => one.id === id && snMatches(one.device_sn, sn));
  if (!isListed) throw new Error("DEVICE_UNBIND_INVALID_OPERATION");
  await forgetOutdatedRemovals(listed);
}

/** A device may take a moment to drop its owner. */
const MOST_LOOKS = 10;
const LOOK_MS = 1000;

const clientOf = ({ device_sn: sn }: DeviceUnbindMarker, client: LocalServerClient | undefined) =>
  client && snMatches(client.deviceSn, sn) ? client : undefined;

function boardStatus(marker: DeviceUnbindMarker, client: LocalServerClient | undefined) {
  const own = clientOf(marker, client);
  return own
    ? getBoardDeviceUnbindStatus(own)
    : getBoardDeviceUnbindStatusFromEndpoint(marker.board_endpoint, marker.device_sn);
}

/** A request that may have arrived isn't sent again before the device has said that it still has its owner. */
async function dropOwner(
  marker: DeviceUnbindMarker,
  client: LocalServerClient | undefined,
): Promise<DeviceUnbindMarker> {
  requireOwner(marker);
  const own = clientOf(marker, client);
  const look = () => boardStatus(marker, client);
  let status: Parameters<typeof hasNoOwner>[0] | undefined = marker.board_post_dispatched ? await look() : undefined;
  if (!status || !hasNoOwner(status)) {
    if (!own) throw new Error("DEVICE_UNBIND_BOARD_CONNECTION_REQUIRED");
    const sent = await saveMarker({ ...marker, board_post_dispatched: true });
    status = await askBoardToDropOwner(own, marker.operation_id).catch(async (error: unknown) => {
      const isRefused = error instanceof LocalServerError && (error.httpStatus ?? 500) < 500;
      const now = await look();
      if (hasNoOwner(now)) return now;
      // It has said no, so everything is as it was.
      if (isRefused) await removeMarker(sent);
      throw error;
    });
    for (let looks = 0; !hasNoOwner(status) && looks < MOST_LOOKS; looks++) {
      await pause(LOOK_MS);
      status = await look();
    }
    if (!hasNoOwner(status)) throw new Error("DEVICE_UNBIND_BOARD_UNCONFIRMED");
  }
  return saveMarker({ ...marker, board_post_dispatched: true, phase: "CLOUD_DELETE_PENDING" });
}

async function leaveCloud(marker: DeviceUnbindMarker): Promise<DeviceUnbindMarker> {
  requireOwner(marker);
  const { binding_id: id, device_sn } = marker;
  // The list tells what a lost answer didn't.
  const failure = await deleteExactDeviceBinding({ id, device_sn }).then(
    () => undefined,
    (error: unknown) => ({ error }),
  );
  requireOwner(marker);
  const isListed = (await listBindings()).some((one) => one.id === id);
  if (isListed) throw failure?.error ?? new Error("DEVICE_UNBIND_CLOUD_DELETE_UNCONFIRMED");
  return saveMarker({ ...marker, phase: "LOCAL_FINALIZE_PENDING" });
}

async function forgetHere(marker: DeviceUnbindMarker): Promise<void> {
  requireOwner(marker);
  const { binding_id: id, device_sn: sn } = marker;
  const left = await listBindings();
  if (left.some((one) => one.id === id)) throw new Error("DEVICE_UNBIND_CLOUD_DELETE_UNCONFIRMED");
  requireOwner(marker);
  // Whoever has bound it again meanwhile keeps everything.
  const isGone = !left.some((one) => snMatches(one.device_sn, sn));
  if (isGone) {
    forgetPlannerGrantsForDevice(sn);
    clearDeviceConnectionCache(sn);
    // Whoever looks for what still waits for it here, looks for its name.
    if (!(await waitingFor(sn))) forgetDeviceName(sn);
    forgetIdentity(sn);
  }
  // It takes the page to another device, and lets go of what the old one had left there.
  await useRelayStore.getState().refreshDevices();
  if (isGone) await forgetDeviceLog(sn);
  await removeMarker(marker);
}
