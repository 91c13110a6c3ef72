import { create } from "zustand";
import { canonicalSn } from "#shared/device-serial.ts";
import { knowUpgradesFrom } from "#src/services/local-server/index.ts";
import { signOutSteps } from "#src/utils/session/index.ts";

export type RuntimeStatus = {
  state: string;
  targetVersion?: string | undefined;
  operation?: string | undefined;
  componentId?: string | undefined;
};

type DeviceOta = {
  status?: RuntimeStatus | undefined;
  statusNeedsSync?: boolean | undefined;
  /** The device came back from an upgrade, and nobody has been told so far. */
  completedRecovery?: object | undefined;
};

type DeviceOtaState = {
  /** Both by canonical serial number. */
  bySn: Readonly<Record<string, DeviceOta>>;
  /** Devices whose upgrade is followed, and when it was noticed. */
  upgradesBySn: Readonly<Record<string, { updatedAt: number }>>;
  isUpgrading: (deviceSn: string) => boolean;
  clearCompletedRecovery: (deviceSn: string) => void;
};

/** Firmware upgrades of the devices. They are started elsewhere so far. */
export const useDeviceOtaStore = create<DeviceOtaState>((set, get) => ({
  bySn: {},
  upgradesBySn: {},
  isUpgrading: (deviceSn) => get().upgradesBySn[canonicalSn(deviceSn) ?? ""] !== undefined,
  clearCompletedRecovery: (deviceSn) => {
    const sn = canonicalSn(deviceSn) ?? "";
    set(({ bySn }) => (bySn[sn] ? { bySn: { ...bySn, [sn]: { ...bySn[sn], completedRecovery: undefined } } } : {}));
  },
}));

// What fails meanwhile is put down to the upgrade.
knowUpgradesFrom((deviceSn) => {
  const upgrade = useDeviceOtaStore.getState().upgradesBySn[canonicalSn(deviceSn) ?? ""];
  // It is looked after as long as it stands here, so it was heard of a moment ago.
  return upgrade && { startedAt: upgrade.updatedAt, receivedAt: Math.max(upgrade.updatedAt, Date.now() - 1000) };
});
signOutSteps.fill("clearFirmwareUpgrade", () => useDeviceOtaStore.setState({ bySn: {}, upgradesBySn: {} }));

/** Whether the status is about the firmware itself, and not about a model or component that is being installed. */
export const isFirmwareOtaRuntime = ({ operation = "", componentId }: RuntimeStatus): boolean =>
  !componentId && !/model|component/i.test(operation);
export const normalizeOtaStatusValue = (state: string): string => state.trim().toLowerCase();
