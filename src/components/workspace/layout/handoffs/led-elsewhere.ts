import { Listeners } from "#shared/listeners.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { isDeviceSilent, useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";

/** The device that the page works with. Undefined while it doesn't answer: then nobody wants to be back there. */
export function deviceInUse(): DeviceBinding | undefined {
  const { phase, result } = useConnectionStore.getState();
  const answers = phase === "connected" && !isDeviceSilent();
  return answers ? bindingOf(useRelayStore.getState().devices, result?.deviceSn) : undefined;
}

/** Somebody wanted to see something, and it was on another device. */
export const ledElsewhere = new Listeners<[{ from: DeviceBinding | undefined; to: DeviceBinding }]>();
