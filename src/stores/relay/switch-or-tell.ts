import { snMatches } from "#shared/device-serial.ts";
import { t } from "#src/i18n/index.ts";
import { type DeviceBinding, deviceBindingName } from "#src/services/devices/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useRelayStore } from "./store.ts";

/** Changes to another device from where there is no place to show a failure, and tells of it. */
export async function switchOrTell(binding: DeviceBinding, onWayFound?: () => Promise<unknown>): Promise<boolean> {
  const { device_sn: sn } = binding;
  let failure = () => t("device:outage.title", { device: deviceBindingName(binding) ?? sn });
  const onBindingRejected = () => (failure = () => t("device:connection.bindingRejected"));
  const isConnected = await useRelayStore.getState().switchToDevice(sn, { binding, onBindingRejected, onWayFound });
  // Who has chosen another one meanwhile doesn't wait for this one any more.
  const { failedDeviceSwitch } = useRelayStore.getState();
  if (!isConnected && snMatches(failedDeviceSwitch?.deviceSn, sn))
    tellUser("error", failure(), { id: "device-switch" });
  return isConnected;
}
