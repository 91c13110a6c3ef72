import { i18n } from "#src/i18n/index.ts";
import { bindingOf, deviceBindingName } from "#src/services/devices/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";

/** What the user calls the device. */
export function deviceNameOf(deviceSn: string | null): string {
  const device = bindingOf(useRelayStore.getState().devices, deviceSn);
  return (device && deviceBindingName(device)) ?? i18n.t("device:outage.yourDevice");
}
