import { snMatches } from "#shared/device-serial.ts";
import { bindingOf, type DeviceBinding } from "#src/services/devices/index.ts";
import { lanHints, mergeConnectionFallbacks, withLanHint } from "./binding-hints.ts";
import type { DeviceList } from "./device-list.ts";
import { readLastBinding } from "./last-binding.ts";

/** All that is known of where a device is, from the surest source to the last one. */
export function knownBinding(
  { devices }: Pick<DeviceList, "devices">,
  deviceSn: string,
  given: DeviceBinding | undefined,
): DeviceBinding | undefined {
  const listed = bindingOf(devices, deviceSn);
  const last = readLastBinding();
  const cached = snMatches(last?.device_sn, deviceSn) ? last : undefined;
  const current = given ?? listed ?? cached;
  return current && withLanHint(mergeConnectionFallbacks(current, cached), lanHints.get(deviceSn));
}
