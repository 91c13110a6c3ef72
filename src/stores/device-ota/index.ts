import { create } from "zustand";
import { canonicalSn } from "#shared/device-serial.ts";

export type FirmwareStatus = { state: string; targetVersion?: string | undefined };

type DeviceOta = {
  status?: FirmwareStatus | undefined;
  statusNeedsSync?: boolean | undefined;
  /** The device came back from an upgrade, and nobody has been told so far. */
  completedRecovery?: object | undefined;
};

type DeviceOtaState = {
  /** Both by canonical serial number. */
  bySn: Readonly<Record<string, DeviceOta>>;
  upgradesBySn: Readonly<Record<string, object>>;
  isUpgrading: (deviceSn: string) => boolean;
  clearCompletedRecovery: (deviceSn: string) => void;
};

/** Firmware upgrades of the devices. None can be started yet. */
export const useDeviceOtaStore = create<DeviceOtaState>(() => ({
  bySn: {},
  upgradesBySn: {},
  isUpgrading: () => false,
  clearCompletedRecovery: () => {},
}));

/** Whether the firmware itself reports this, and not only its installer. */
export const isFirmwareOtaRuntime = (_status: FirmwareStatus): boolean => false;
export const normalizeOtaStatusValue = (state: string): string => state.trim().toLowerCase();

/** Whether a device that answers only at its gateway is busy with its upgrade, and will be back. */
export function isDeviceOtaConnectionProtected(deviceSn: string): boolean {
  const sn = canonicalSn(deviceSn);
  if (!sn) return false;
  const { bySn, upgradesBySn, isUpgrading } = useDeviceOtaStore.getState();
  const { status, statusNeedsSync } = bySn[sn] ?? {};
  const isAwaited = upgradesBySn[sn] !== undefined && statusNeedsSync === true;
  return isUpgrading(sn) || (isAwaited && (!status || isFirmwareOtaRuntime(status)));
}
