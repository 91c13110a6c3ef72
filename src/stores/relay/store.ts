import { create } from "zustand";
import { bindingOf } from "#src/services/devices/index.ts";
import { listedBinding, useConnectionStore } from "../connection/index.ts";
import { DeviceConnector } from "./device-connector.ts";
import { DeviceList } from "./device-list.ts";
import { devicePresence } from "./device-presence.ts";
import { renaming } from "./renaming.ts";
import { knownBinding } from "./known-binding.ts";
import { noDevices, type RelayState } from "./state.ts";

/** The devices of the signed-in account, and which of them the page works with. */
export const useRelayStore = create<RelayState>((set) => ({
  ...noDevices,
  refreshDevices: () => list.refresh(),
  connectToDevice: (deviceSn, hint) => connector.connect(deviceSn, hint),
  switchToDevice: (deviceSn, hint) => connector.choose(deviceSn, hint),
  probeDeviceReachability: (deviceSn, options) => presence.probe(deviceSn, options),
  disconnect: () => {
    connector.letGo();
    useConnectionStore.getState().disconnect();
  },
  clearDeviceSwitchFailure: (id) =>
    set(({ failedDeviceSwitch }) => (failedDeviceSwitch?.id === id ? { failedDeviceSwitch: null } : {})),
}));

export const list = new DeviceList(useRelayStore, (others) => void connector.connectFirstReachable(others));
export const connector = new DeviceConnector(useRelayStore, list);
export const presence = devicePresence(list);
export const names = renaming(useRelayStore, list);
listedBinding.of = (deviceSn) => bindingOf(list.devices, deviceSn) && knownBinding(list, deviceSn, undefined);
