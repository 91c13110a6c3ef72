import type { DeviceBinding, ManualHint } from "#src/services/devices/index.ts";
import type { PresenceVerdict } from "#src/utils/connection/index.ts";
import type { ConnectFeedback } from "../connection/index.ts";

export type { DeviceBinding } from "#src/services/devices/index.ts";

export type DeviceHint = ConnectFeedback & {
  /** The device as the caller knows it. */
  binding?: DeviceBinding | undefined;
  /** Awaited before the page goes over to another device: what it shows belongs to the one before. */
  onWayFound?: (() => Promise<unknown>) | undefined;
};

export type DeviceSwitchFailure = { id: string; deviceSn: string };

/** An answer that isn't authoritative says nothing about which devices there are. */
export type ListedDevices = { authoritative: boolean; bindings: readonly DeviceBinding[] };

export type RelayState = {
  /** The account's devices in the cloud's order, each under the name that the user should see. */
  devices: readonly DeviceBinding[];
  loadingDevices: boolean;
  /** The cloud has told the devices at least once. */
  devicesResolved: boolean;
  devicesError: string | null;
  /** The device to which the page is changing. */
  switchingDeviceSn: string | null;
  failedDeviceSwitch: DeviceSwitchFailure | null;

  /** Never fails. */
  refreshDevices: (options?: { force?: boolean }) => Promise<ListedDevices>;
  /** True once this device is connected. */
  connectToDevice: (deviceSn: string, hint?: DeviceHint) => Promise<boolean>;
  /** For the user's own choice. The present device stays connected until the other one is ready. */
  switchToDevice: (deviceSn: string, hint?: DeviceHint) => Promise<boolean>;
  /** Finds out whether a device is there without connecting to it. It gets a few tries. */
  probeDeviceReachability: (
    deviceSn: string,
    options?: { binding?: DeviceBinding | undefined; manualHint?: ManualHint | undefined },
  ) => Promise<PresenceVerdict>;
  disconnect: () => void;
  clearDeviceSwitchFailure: (id: string) => void;
};

export const noDevices = {
  devices: [],
  loadingDevices: false,
  devicesResolved: false,
  devicesError: null,
  switchingDeviceSn: null,
  failedDeviceSwitch: null,
} satisfies Partial<RelayState>;
