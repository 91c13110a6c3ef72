import type { Page, ShellWindow } from "#platform/shell.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { DeviceRegistry } from "./device-registry.ts";

export type Devices = DeviceRegistry<Page>;

export const isDetached = ({ role }: ShellWindow): boolean => role === "detached-chat";

/** A detached chat uses the device that it was opened with. */
export const mayUse = (devices: Devices, window: ShellWindow, sn: string): boolean =>
  !isDetached(window) || snMatches(devices.onlyDeviceOf.get(window), sn);

/** A detached chat opens tunnels to its device only. */
export const mayTunnelTo = (devices: Devices, window: ShellWindow, peerId: string): boolean =>
  !isDetached(window) || devices.devicePeer(devices.onlyDeviceOf.get(window) ?? "") === peerId;

/** A detached chat may name only addresses of its device; the others also what they find on the local network. */
export const mayReach = (devices: Devices, window: ShellWindow, address: string): boolean =>
  !isDetached(window) || devices.deviceOriginAllowed(devices.onlyDeviceOf.get(window) ?? "", new URL(address).origin);
