import { create } from "zustand";
import type { ConnectFeedback } from "../connection/index.ts";

/** A device that belongs to the account. */
export type DeviceBinding = { device_sn: string; device_name?: string | undefined };

export type DeviceHint = ConnectFeedback & { binding?: DeviceBinding | undefined };

export type RelayState = {
  devices: readonly DeviceBinding[];
  devicesError: string | null;
  switchingDeviceSn: string | null;
  /** An answer that isn't authoritative says nothing about which devices there are. */
  refreshDevices: (options?: { force?: boolean }) => Promise<{
    authoritative: boolean;
    bindings: readonly DeviceBinding[];
  }>;
  connectToDevice: (deviceSn: string, hint?: DeviceHint) => Promise<boolean>;
  switchToDevice: (deviceSn: string, hint?: DeviceHint) => Promise<boolean>;
};

/** The account's devices can't be listed yet. */
export const useRelayStore = create<RelayState>(() => ({
  devices: [],
  devicesError: null,
  switchingDeviceSn: null,
  refreshDevices: () => Promise.resolve({ authoritative: false, bindings: [] }),
  connectToDevice: () => Promise.resolve(false),
  switchToDevice: () => Promise.resolve(false),
}));
