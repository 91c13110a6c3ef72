import { canonicalSn } from "#shared/device-serial.ts";
import { isFirmwareOtaRuntime, useDeviceOtaStore } from "./store.ts";

/** Whether a device that answers only at its gateway is busy with its upgrade, and will be back. */
export function isDeviceOtaConnectionProtected(deviceSn: string): boolean {
  const sn = canonicalSn(deviceSn);
  if (!sn) return false;
  const { bySn, upgradesBySn, isUpgrading } = useDeviceOtaStore.getState();
  const { status, statusNeedsSync } = bySn[sn] ?? {};
  const isAwaited = upgradesBySn[sn] !== undefined && statusNeedsSync === true;
  return isUpgrading(sn) || (isAwaited && (!status || isFirmwareOtaRuntime(status)));
}
