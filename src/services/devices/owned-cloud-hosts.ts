import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import type { OwnedCloudHost } from "../cloud-hosts/owned-hosts.ts";
import type { DeviceBinding } from "./binding.ts";

/** The last list, for the times when it can't be read. */
let remembered: { owner: string | undefined; hosts: OwnedCloudHost[] } | undefined;

const readOwned = async (deviceSns: readonly string[]) =>
  (await import("../cloud-hosts/owned-hosts.ts")).fetchOwnedCloudHosts(deviceSns);

/** Rented devices are reached where their cloud says, which the list of bindings doesn't know. */
export async function mergeOwnedCloudHostRecords(
  bindings: DeviceBinding[],
  fetchHosts = readOwned,
): Promise<DeviceBinding[]> {
  if (!bindings.length) return bindings;
  const owner = tokenStorage.getUserSub();
  try {
    const hosts = await fetchHosts(bindings.map(({ device_sn }) => device_sn));
    remembered = { owner, hosts };
    return mergeOwnedCloudHostsBySn(bindings, hosts);
  } catch (error) {
    const hosts = remembered?.owner === owner ? remembered?.hosts : undefined;
    console.warn(`[listBindings] owned cloud hosts unreadable; using ${hosts ? "the last list" : "none"}:`, error);
    return mergeOwnedCloudHostsBySn(bindings, hosts ?? []);
  }
}

export function mergeOwnedCloudHostsBySn(bindings: DeviceBinding[], hosts: readonly OwnedCloudHost[]): DeviceBinding[] {
  const usable = new Map(
    hosts
      .filter(({ cloudHost }) => cloudHost !== undefined)
      .toReversed()
      .map((host) => [host.deviceSn, host]),
  );
  return bindings.map((binding) => {
    const { cloudHost, cloudPort = DEVICE_API_PORT, storageGB } = usable.get(binding.device_sn) ?? {};
    if (!cloudHost) return binding;
    const size = storageGB === undefined ? {} : { storage_gb: storageGB };
    return { ...binding, ...size, cloud_host: cloudHost, cloud_port: cloudPort, device_kind: "cloud_host" };
  });
}
