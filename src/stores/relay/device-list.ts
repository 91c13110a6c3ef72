import type { StoreApi } from "zustand";
import { canonicalSn, snKey } from "#shared/device-serial.ts";
import { t } from "#src/i18n/index.ts";
import {
  bindingOf,
  clearCachedPeerId,
  deviceBindingName,
  type DeviceBinding,
  forgetRecentLanEndpoint,
  listBindings,
  purgeCachedPeerIdsExcept,
} from "#src/services/devices/index.ts";
import { clearLocalServerTokens } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isDeviceSilent, useConnectionStore } from "../connection/index.ts";
import { clearAgentSnapshot } from "../workspace/agent-snapshot.ts";
import { hasOtherAddress, lanHints, mergeConnectionFallbacks } from "./binding-hints.ts";
import { hasSameName, withNewestNames } from "./device-names.ts";
import { syncDesktopBindings } from "./host-list.ts";
import { forgetLastBinding, persistLastBinding, readLastBinding } from "./last-binding.ts";
import { forgetOwnDevice } from "./own-device.ts";
import { useDeviceTelemetryStore } from "./telemetry.ts";
import { type ListedDevices, noDevices, type RelayState } from "./state.ts";

const nothingTold: ListedDevices = { authoritative: false, bindings: [] };

/** The next start begins with the name that is shown now. */
function keepShownName(devices: readonly DeviceBinding[]): void {
  const last = readLastBinding();
  const shown = bindingOf(devices, last?.device_sn);
  if (last && shown && !hasSameName(shown, last)) persistLastBinding(mergeConnectionFallbacks(shown, last));
}

/** The account's devices as the cloud tells them, with the names that this computer knows better. */
export class DeviceList {
  /** Grows when the account goes; whatever began before is void then. */
  epoch = 0;
  /** Whom the page was connected to last. */
  lastConnectedSn: string | undefined;

  readonly #store: StoreApi<RelayState>;
  readonly #onDeviceLost: (others: readonly DeviceBinding[]) => void;
  /** The newest list that was asked for, and the newest one that was taken. */
  #asked = 0;
  #applied = 0;
  /** What left the account while this page was open. */
  readonly #removed = new Set<string>();

  constructor(store: StoreApi<RelayState>, onDeviceLost: (others: readonly DeviceBinding[]) => void) {
    this.#store = store;
    this.#onDeviceLost = onDeviceLost;
  }

  get devices(): readonly DeviceBinding[] {
    return this.#store.getState().devices;
  }

  get isResolved(): boolean {
    return this.#applied > 0;
  }

  isRemoved(deviceSn: string): boolean {
    return this.#removed.has(canonicalSn(deviceSn) ?? "");
  }

  /** Before the cloud is asked. Its answer counts as long as none to a later question was taken. */
  ask(): number {
    this.#asked += 1;
    return this.#asked;
  }

  /** Lists that were asked for before count no more. */
  supersede(): void {
    this.#applied = this.ask();
  }

  /** For somebody who waits for the list. Never fails. */
  async refresh(): Promise<ListedDevices> {
    const { epoch } = this;
    const set = (change: Partial<RelayState>) => this.epoch === epoch && this.#store.setState(change);
    set({ loadingDevices: true, devicesError: null });
    try {
      return await this.look();
    } catch (error) {
      console.warn("[relay] refreshDevices failed:", error);
      const message = error instanceof Error ? error.message : error;
      set({ devicesError: typeof message === "string" && message ? message : "DEVICE_LIST_REFRESH_FAILED" });
      return nothingTold;
    } finally {
      set({ loadingDevices: false });
    }
  }

  async look(): Promise<ListedDevices> {
    const { epoch } = this;
    const asked = this.ask();
    const bindings = await listBindings();
    return this.epoch === epoch ? this.apply(bindings, asked) : nothingTold;
  }

  apply(bindings: readonly DeviceBinding[], asked = this.ask()): ListedDevices {
    if (!tokenStorage.hasSession() || asked < this.#applied) return nothingTold;
    this.#applied = asked;
    this.publish(bindings);
    const before = this.devices;
    const lostSn = this.#letGoOfOthers(bindings);
    const serials = bindings.map(({ device_sn }) => device_sn);
    purgeCachedPeerIdsExcept(serials);

    const merged = withNewestNames(bindings, before);
    // The cloud mostly tells what is known; then nothing is drawn anew.
    const devices = JSON.stringify(merged) === JSON.stringify(before) ? before : merged;
    this.#store.setState({ devices, devicesResolved: true, devicesError: null });
    keepShownName(devices);
    useDeviceTelemetryStore.getState().syncBoundDevices(serials);
    useConnectionStore.getState().prunePresenceForDevices(serials);
    this.#followAddress(before);
    if (lostSn && devices.length) {
      const lost = bindingOf(before, lostSn);
      tellUser("info", t("device:connection.left", { device: (lost && deviceBindingName(lost)) ?? lostSn }));
      this.#onDeviceLost(devices);
    }
    return { authoritative: true, bindings: devices };
  }

  /** Nobody but the page looks for its device in a plain browser, and it may have looked in the wrong place so far. */
  #followAddress(before: readonly DeviceBinding[]): void {
    const { phase, targetSn, reconnect } = useConnectionStore.getState();
    const isLost = phase === "failed" || phase === "reconnecting" || isDeviceSilent();
    const [known, told] = [before, this.devices].map((devices) => bindingOf(devices, targetSn));
    if (!desktop() && isLost && known && told && hasOtherAddress(known, told))
      void reconnect({ automatic: true, hasMoved: true });
  }

  /** Lets the host look for the ways to these devices. */
  publish(bindings: readonly DeviceBinding[]): void {
    const [epoch, revision] = [this.epoch, this.#applied];
    const isNewest = () => this.epoch === epoch && this.#applied === revision;
    syncDesktopBindings(bindings, { epoch, revision, isNewest });
  }

  /** Forgets what belongs to devices that aren't the account's any more. Names the one that the page has just left. */
  #letGoOfOthers(bindings: readonly DeviceBinding[]): string | undefined {
    const allowed = new Set(bindings.map(({ device_sn }) => canonicalSn(device_sn)));
    const isGone = (sn: string | undefined) => sn !== undefined && !allowed.has(sn);
    const { result, targetSn, disconnect, clearManualHint } = useConnectionStore.getState();
    const active = canonicalSn(result?.deviceSn ?? targetSn);
    const last = canonicalSn(readLastBinding()?.device_sn);
    const known = [...this.devices.map(({ device_sn }) => canonicalSn(device_sn)), last, active, this.lastConnectedSn];

    if (active ? isGone(active) : !allowed.size || isGone(last) || isGone(this.lastConnectedSn))
      disconnect({ leaveWorkspace: true });
    for (const sn of allowed) this.#removed.delete(sn ?? "");
    for (const sn of new Set(known.filter(isGone))) {
      if (sn === undefined) continue;
      this.#removed.add(sn);
      this.clearDeviceConnectionCache(sn);
      clearManualHint(sn);
      if (this.lastConnectedSn === sn) this.lastConnectedSn = undefined;
    }
    if (isGone(canonicalSn(storage.getString(STORAGE_KEYS.preferredDeviceSn))))
      storage.delete(STORAGE_KEYS.preferredDeviceSn);
    return isGone(active) ? active : undefined;
  }

  /** Forgets everything by which this computer would reach the device, and what it has shown here. */
  readonly clearDeviceConnectionCache = (deviceSn: string): void => {
    clearCachedPeerId(deviceSn);
    clearLocalServerTokens(deviceSn);
    forgetLastBinding(deviceSn);
    forgetOwnDevice(deviceSn);
    lanHints.forget(deviceSn);
    forgetRecentLanEndpoint(deviceSn);
    clearAgentSnapshot(deviceSn);
    const sn = snKey(deviceSn);
    // The first three are of several devices, and fill again when somebody looks.
    storage.deleteMany([
      STORAGE_KEYS.meetingListByOwnerDevice,
      STORAGE_KEYS.albumsLanding,
      STORAGE_KEYS.appPreviews,
      STORAGE_KEYS.storageScans + sn,
      `${STORAGE_KEYS.externalDiskConsents}:${sn}`,
    ]);
  };

  /** The account goes. */
  clear(): void {
    this.epoch += 1;
    this.#applied = 0;
    this.publish([]);
    this.#removed.clear();
    this.lastConnectedSn = undefined;
    this.#store.setState(noDevices);
    useDeviceTelemetryStore.getState().reset();
  }
}
