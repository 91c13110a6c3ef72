import { port } from "#shared/device-route.ts";
import { filledText, nullable, or, record, text, type ReadBy } from "#shared/readers.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { bindingOf, type DeviceBinding, keptByDevice } from "#src/services/devices/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const lanHint = record({
  host: filledText(253),
  port,
  peerId: or(nullable(text(512)), null),
  /** ISO 8601. */
  updatedAt: text(64),
});
export type LanHint = ReadBy<typeof lanHint>;

/** Where each device was when it was last connected over the local network. */
export const lanHints = keptByDevice(STORAGE_KEYS.deviceLanHints, lanHint);

const ADDRESS_FIELDS = ["lan_ip", "peer_id", "cloud_host", "cloud_port", "local_server_port"] as const;

const pick = (binding: DeviceBinding, isWanted: (field: (typeof ADDRESS_FIELDS)[number]) => boolean) =>
  Object.fromEntries(ADDRESS_FIELDS.filter(isWanted).map((field) => [field, binding[field]]));

/** Fills in what the current binding doesn't say about where the device is. */
export function mergeConnectionFallbacks(current: DeviceBinding, cached: DeviceBinding | undefined): DeviceBinding {
  if (!cached?.lan_ip && !cached?.cloud_host && !cached?.peer_id) return current;
  return { ...current, ...pick(cached, (field) => !(field in current) && cached[field] !== undefined) };
}

/** A device that was on the local network may well be there again. An address that was given as empty is none. */
export function withLanHint(binding: DeviceBinding, hint: LanHint | undefined): DeviceBinding {
  const { lan_ip, local_server_port, peer_id } = binding;
  const isSaidToHaveNone = !lan_ip && [lan_ip, local_server_port, peer_id].some((value) => value === "");
  if (!hint || isCloudHostDeviceBinding(binding) || binding.cloud_host || isSaidToHaveNone) return binding;
  const { host, port, peerId } = hint;
  return {
    ...binding,
    lan_ip: lan_ip ?? host,
    local_server_port: local_server_port ?? port,
    ...(!peer_id && peerId && { peer_id: peerId }),
  };
}

/** The device that the user chose last comes first. */
export function orderInitialBindings(
  bindings: readonly DeviceBinding[],
  preferredSn: string | null,
): readonly DeviceBinding[] {
  const preferred = bindingOf(bindings, preferredSn);
  return preferred ? [preferred, ...bindings.filter((binding) => binding !== preferred)] : bindings;
}

export const hasOtherAddress = (a: DeviceBinding, b: DeviceBinding): boolean =>
  ADDRESS_FIELDS.some((field) => a[field] !== b[field]);
