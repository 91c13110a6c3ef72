import type { StoreApi } from "zustand";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { bindingOf, type DeviceBinding, withCachedDeviceName } from "#src/services/devices/index.ts";
import {
  ConnectionManager,
  type ConnectionResult,
  isAccessDenied,
  prepareDesktopConnection,
} from "#src/utils/connection/index.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { lanHints, mergeConnectionFallbacks, orderInitialBindings } from "./binding-hints.ts";
import type { DeviceList } from "./device-list.ts";
import { knownBinding } from "./known-binding.ts";
import { persistLastBinding } from "./last-binding.ts";
import { keepOwnDevice } from "./own-device.ts";
import type { DeviceHint, RelayState } from "./state.ts";

/** Bindings that were only made up to begin with, until the cloud has told the real ones. */
const MADE_UP = "session:";
const MOST_TRIED_AT_START = 5;

/** Decides which of the account's devices the page connects to. */
export class DeviceConnector {
  readonly #store: StoreApi<RelayState>;
  readonly #list: DeviceList;
  /** Grows with every wish that takes the place of an earlier one. */
  #wish = 0;
  readonly #preparing = new OneForAll<ConnectionResult>();

  constructor(store: StoreApi<RelayState>, list: DeviceList) {
    this.#store = store;
    this.#list = list;
  }

  readonly connect = (deviceSn: string, hint: DeviceHint = {}): Promise<boolean> => {
    if (this.#store.getState().switchingDeviceSn !== null) return Promise.resolve(false);
    const { result, targetSn } = useConnectionStore.getState();
    const previous = result?.deviceSn ?? targetSn ?? this.#list.lastConnectedSn;
    const isOther = previous !== undefined && !snMatches(previous, deviceSn);
    return isOther && desktop()?.deviceConnections ? this.#switch(deviceSn, hint) : this.#connect(deviceSn, hint);
  };

  /** The user's own choice also counts at the next start. */
  readonly choose = async (deviceSn: string, hint: DeviceHint = {}): Promise<boolean> => {
    const isConnected = await this.#switch(deviceSn, hint);
    if (isConnected) storage.keep(STORAGE_KEYS.preferredDeviceSn, deviceSn);
    return isConnected;
  };

  async connectFirstReachable(bindings: readonly DeviceBinding[]): Promise<boolean> {
    const { epoch } = this.#list;
    const wish = this.#wish;
    const preferred = storage.getString(STORAGE_KEYS.preferredDeviceSn);
    const ordered = orderInitialBindings(bindings, preferred);
    // When none answers, it's the first one that the page goes on waiting for.
    const tried = [...ordered.slice(0, MOST_TRIED_AT_START), ...ordered.slice(0, ordered.length > 1 ? 1 : 0)];
    for (const binding of tried) {
      if (this.#list.epoch !== epoch || this.#wish !== wish) return false;
      const { device_sn: sn } = binding;
      if (!this.#list.devices.some(({ device_sn }) => snMatches(device_sn, sn))) continue;
      if (await this.#connect(sn, { binding })) return true;
      // Somebody wishes for another device by now.
      if (!snMatches(useConnectionStore.getState().targetSn, sn)) return false;
    }
    return false;
  }

  /** No wish stands any more. */
  letGo(): void {
    this.#wish += 1;
    this.#store.setState({ switchingDeviceSn: null, failedDeviceSwitch: null });
  }

  /** Prepares the way to the other device first. Of several switches in a hurry the last one counts. */
  async #switch(deviceSn: string, hint: DeviceHint): Promise<boolean> {
    this.letGo();
    const wish = this.#wish;
    const { phase, result } = useConnectionStore.getState();
    if (phase === "connected" && snMatches(result?.deviceSn, deviceSn)) return true;
    this.#store.setState({ switchingDeviceSn: deviceSn });
    let isConnected = false;
    try {
      const prepared = await this.#prepare(deviceSn, hint);
      if (this.#wish === wish) await hint.onWayFound?.();
      if (this.#wish === wish) isConnected = await this.#connect(deviceSn, hint, prepared);
    } catch (error) {
      console.warn(`[relay] switching to ${deviceSn} failed:`, error);
      if (this.#wish === wish && isAccessDenied(error)) hint.onBindingRejected?.();
    }
    if (this.#wish !== wish) return false;
    const failedDeviceSwitch = isConnected ? null : { id: crypto.randomUUID(), deviceSn };
    this.#store.setState({ switchingDeviceSn: null, failedDeviceSwitch });
    return isConnected;
  }

  #prepare(deviceSn: string, { binding, onLocalNetworkFailure }: DeviceHint): Promise<ConnectionResult> {
    if (desktop()?.deviceConnections) return prepareDesktopConnection(deviceSn, onLocalNetworkFailure);
    // A browser asks a device only a few things at once: attempts that nobody waits for any more would hold up the last.
    return this.#preparing.run(`${this.#list.epoch} ${canonicalSn(deviceSn)}`, () => {
      const known = knownBinding(this.#list, deviceSn, binding);
      return new ConnectionManager().connect(deviceSn, { binding: known, onLocalNetworkFailure });
    });
  }

  async #connect(deviceSn: string, hint: DeviceHint, prepared?: ConnectionResult): Promise<boolean> {
    if (this.#list.isRemoved(deviceSn)) return false;
    const { epoch } = this.#list;
    const binding = knownBinding(this.#list, deviceSn, hint.binding);
    await useConnectionStore.getState().connect(deviceSn, { ...hint, binding, prepared });
    const { result } = useConnectionStore.getState();
    if (this.#list.epoch !== epoch || !result || !snMatches(result.deviceSn, deviceSn)) return false;
    this.#remember(result, binding);
    return true;
  }

  /** So that the next connection needn't ask anyone. */
  #remember({ deviceSn, mode, host, port }: ConnectionResult, hint: DeviceBinding | undefined): void {
    this.#list.lastConnectedSn = canonicalSn(deviceSn);
    if (mode === "lan") {
      const peerId = hint?.peer_id || lanHints.get(deviceSn)?.peerId || null;
      lanHints.set(deviceSn, { host, port, peerId, updatedAt: new Date().toISOString() });
    }
    keepOwnDevice(tokenStorage.getUserSub() ?? "", deviceSn);
    const binding = bindingOf(this.#list.devices, deviceSn) ?? hint;
    if (binding && !binding.id.startsWith(MADE_UP) && !isDetachedChat())
      persistLastBinding(mergeConnectionFallbacks(binding, hint));
  }
}

/** A device that this computer knows from before, when the account's list is still to come. */
export const madeUpBinding = (deviceSn: string, userId: string, more: Partial<DeviceBinding>): DeviceBinding =>
  withCachedDeviceName({ id: `${MADE_UP}recent-local`, device_sn: deviceSn, user_id: userId, ...more });
