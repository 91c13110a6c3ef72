import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { type DeviceBinding, getMostRecentLanEndpoint } from "#src/services/devices/index.ts";
import { registerDeviceUnboundHandler } from "#src/utils/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { startConnectionRecovery, useConnectionStore } from "../connection/index.ts";
import { hasOtherAddress } from "./binding-hints.ts";
import { DeviceConnector, madeUpBinding } from "./device-connector.ts";
import { DeviceList } from "./device-list.ts";
import { selectDesktopDevices } from "./host-list.ts";
import { readLastBinding } from "./last-binding.ts";
import { renaming } from "./renaming.ts";
import { noDevices, type RelayState } from "./state.ts";

export type { DeviceBinding, DeviceHint, DeviceSwitchFailure, RelayState } from "./state.ts";

/** The devices of the signed-in account, and which of them the page works with. */
export const useRelayStore = create<RelayState>((set) => ({
  ...noDevices,
  refreshDevices: () => list.refresh(),
  connectToDevice: (deviceSn, hint) => connector.connect(deviceSn, hint),
  switchToDevice: (deviceSn, hint) => connector.choose(deviceSn, hint),
  probeDeviceReachability: (deviceSn, options) => connector.probe(deviceSn, options),
  disconnect: () => {
    connector.letGo();
    useConnectionStore.getState().disconnect();
  },
  clearDeviceSwitchFailure: (id) =>
    set(({ failedDeviceSwitch }) => (failedDeviceSwitch?.id === id ? { failedDeviceSwitch: null } : {})),
}));

const list = new DeviceList(useRelayStore, (others) => void connector.connectFirstReachable(others));
const connector = new DeviceConnector(useRelayStore, list);
const names = renaming(useRelayStore, list);

export const { updateBoundDeviceName, applyCloudDeviceName } = names;
export const { clearDeviceConnectionCache } = list;
/** For a list that was got elsewhere. */
export const applyResolvedBindings = (bindings: readonly DeviceBinding[]) => list.apply(bindings);

let start: { epoch: number; ended: Promise<void> } | undefined;

/** Connects to a device of the account, once for each sign-in: the last one at once, while the cloud is still asked. */
export function initRelayStore(): Promise<void> {
  if (!tokenStorage.hasSession()) return Promise.resolve();
  if (start?.epoch !== list.epoch) start = { epoch: list.epoch, ended: begin() };
  return start.ended;
}

async function begin(): Promise<void> {
  const { epoch } = list;
  const known = lastDevice();
  if (known) {
    names.seedCachedBinding(known);
    if (!list.isResolved) list.publish(list.devices);
    const { device_sn: sn } = known;
    const [isConnected, told] = await Promise.all([connector.connect(sn, { binding: known }), list.refresh()]);
    const fresh = told.bindings.find(({ device_sn }) => snMatches(device_sn, sn));
    // What was remembered had led nowhere, and the cloud knows better.
    if (!isConnected && list.epoch === epoch && fresh && hasOtherAddress(fresh, known))
      await connector.connect(sn, { binding: fresh });
    return;
  }
  const { authoritative, bindings } = await list.refresh();
  if (authoritative && list.epoch === epoch) await connector.connectFirstReachable(bindings);
}

function lastDevice(): DeviceBinding | undefined {
  const owner = tokenStorage.getUserSub() ?? "";
  const last = readLastBinding()?.binding;
  if (last?.user_id === owner) return last;
  const recent = desktop() ? undefined : getMostRecentLanEndpoint();
  return (
    recent &&
    madeUpBinding(recent.deviceSn, owner, { lan_ip: recent.ip, ...(recent.port && { local_server_port: recent.port }) })
  );
}

/** Forgets the account's devices, in this window and at the host. */
export function destroyRelayStore(): void {
  const { disconnect, prunePresenceForDevices, clearEvents } = useConnectionStore.getState();
  connector.letGo();
  connector.forgetProbes();
  disconnect();
  list.clear();
  prunePresenceForDevices([]);
  clearEvents();
}
signOutSteps.fill("destroyBoundDevices", destroyRelayStore);

/** A device said that it isn't the account's any more. The cloud knows whether that is so. */
async function reconcileObservedUnbound(deviceSn: string): Promise<void> {
  const { result, targetSn } = useConnectionStore.getState();
  const known = [...list.devices.map(({ device_sn }) => device_sn), result?.deviceSn, targetSn];
  if (known.some((sn) => snMatches(sn, deviceSn))) await list.refresh();
}

/** Keeps the page connected to a device of whoever is signed in. */
export function startBoundDevices(): () => void {
  const scope = new Scope();
  scope.add(registerDeviceUnboundHandler(reconcileObservedUnbound));
  scope.add(startConnectionRecovery());
  const select = () => {
    const { result, targetSn } = useConnectionStore.getState();
    selectDesktopDevices([result?.deviceSn ?? targetSn, useRelayStore.getState().switchingDeviceSn]);
  };
  scope.add(useConnectionStore.subscribe(select));
  scope.add(useRelayStore.subscribe(select));

  const begin = () => void initRelayStore().catch((error: unknown) => console.warn("[relay] init failed:", error));
  scope.add(
    subscribeSessionEpochBoundary(() => {
      destroyRelayStore();
      begin();
    }),
  );
  const stored = ({ key }: StorageEvent) => {
    if (key === STORAGE_KEYS.deviceNamesByOwner) names.showNamesOfOtherWindows();
  };
  window.addEventListener("storage", stored);
  scope.add(() => window.removeEventListener("storage", stored));
  begin();
  return () => scope.end();
}
