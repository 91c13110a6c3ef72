import { list } from "./store.ts";

export { remembersDevice } from "./last-binding.ts";
export { destroyRelayStore, initRelayStore, startBoundDevices } from "./start.ts";
export type { DeviceBinding, DeviceHint, DeviceSwitchFailure, ListedDevices, RelayState } from "./state.ts";
export { useRelayStore } from "./store.ts";
export { type DeviceTelemetry, useDeviceTelemetryStore } from "./telemetry.ts";

export const { clearDeviceConnectionCache } = list;
