import { BoundedMap } from "#shared/bounded-map.ts";
import type { BoundDevice } from "#shared/bridge/device-calls.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import {
  type DeviceBinding,
  fetchPeerIdBySn,
  getCachedPeerId,
  getManualHint,
  getRecentLanEndpoint,
  setCachedPeerId,
} from "#src/services/devices/index.ts";
import { expectIdentity, identityKeyOf } from "#src/services/account/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/** What the host has to know to find the ways to a device; nothing for a serial number that it couldn't take. */
function published(binding: DeviceBinding): BoundDevice[] {
  const { device_sn, lan_ip, local_server_port, cloud_host, cloud_port, peer_id, identity_key } = binding;
  const sn = canonicalSn(device_sn);
  if (!sn) return [];
  expectIdentity(sn, identity_key);
  const identityKey = identityKeyOf(sn);
  const proof = identityKey ? { identityKey } : {};
  if (isCloudHostDeviceBinding(binding)) {
    const addresses = cloud_host && cloud_port ? [{ host: cloud_host, port: cloud_port }] : [];
    return [{ sn, shape: "cloud", addresses, peerId: null, ...proof }];
  }
  if (peer_id) setCachedPeerId(sn, peer_id);
  const recent = getRecentLanEndpoint(sn);
  const addresses = [
    getManualHint(sn),
    lan_ip && { host: lan_ip, port: local_server_port || DEVICE_API_PORT },
    recent && { host: recent.ip, port: recent.port ?? DEVICE_API_PORT },
  ].filter((address) => typeof address === "object");
  return [{ sn, shape: "device", addresses, peerId: peer_id || getCachedPeerId(sn) || null, ...proof }];
}

const LOOK_UP_AGAIN_MS = 5 * 60_000;
/** When the cloud last had no peer id for a device: it is asked for the list often, and needn't be asked for both. */
const withoutPeerId = new BoundedMap<string, number>(64);

/**
 * Tells the host which devices there are, so that it keeps ways to them. Peer ids that are still unknown follow while
 * the list is the newest one.
 */
export function syncDesktopBindings(
  bindings: readonly DeviceBinding[],
  { epoch, revision, isNewest }: { epoch: number; revision: number; isNewest: () => boolean },
): void {
  const devices = bindings.flatMap(published);
  const { syncBindings, setPeerId } = desktop()?.deviceConnections ?? {};
  if (!syncBindings) return;
  syncBindings(epoch, revision, devices).catch((error: unknown) =>
    console.warn("[relay] device list synchronization failed", error),
  );

  const lookUp = async (sn: string) => {
    const key = `${epoch} ${sn}`;
    if (performance.now() - (withoutPeerId.get(key) ?? -Infinity) < LOOK_UP_AGAIN_MS) return;
    try {
      const peerId = await fetchPeerIdBySn(sn);
      if (!peerId) return void withoutPeerId.set(key, performance.now());
      if (!isNewest()) return;
      setCachedPeerId(sn, peerId);
      await setPeerId?.(epoch, revision, sn, peerId);
    } catch (error) {
      console.warn("[relay] device peer lookup failed", error);
    }
  };
  for (const { sn, shape, peerId } of devices) if (shape === "device" && !peerId) void lookUp(sn);
}

let told = "[]";

/** The devices that this page uses, so that the host watches the ways to them. */
export function selectDesktopDevices(deviceSns: readonly (string | null | undefined)[]): void {
  const select = desktop()?.deviceConnections?.select;
  const serials = [...new Set(deviceSns.flatMap((sn) => canonicalSn(sn) ?? []))];
  const text = JSON.stringify(serials);
  if (!select || text === told) return;
  told = text;
  select(serials).catch(() => {
    // The next change tells it again.
    if (told === text) told = "";
  });
}
