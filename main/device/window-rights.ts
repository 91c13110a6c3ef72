import type { Page, ShellWindow } from "#platform/shell.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { DeviceRegistry } from "./device-registry.ts";

export type Devices = DeviceRegistry<Page>;

export const isMain = ({ role }: ShellWindow): boolean => role === "main";
export const isDetached = ({ role }: ShellWindow): boolean => role === "detached-chat";

/** All windows but the main one use the device that they were opened with. */
export const mayUse = (devices: Devices, window: ShellWindow, sn: string): boolean =>
  isMain(window) || snMatches(devices.onlyDeviceOf.get(window), sn);

/** They open tunnels to no other, either. */
export const mayTunnelTo = (devices: Devices, window: ShellWindow, peerId: string): boolean =>
  isMain(window) || devices.devicePeer(devices.onlyDeviceOf.get(window) ?? "") === peerId;

/** And name only addresses of it. The main window also names what it finds on the local network. */
export function mayReach(devices: Devices, window: ShellWindow, address: string): boolean {
  if (isMain(window)) return true;
  const { origin } = new URL(address);
  const isGiven = devices.givenOriginOf.get(window) === origin;
  return isGiven || devices.deviceOriginAllowed(devices.onlyDeviceOf.get(window) ?? "", origin);
}
