import { canonicalSn } from "#shared/device-serial.ts";
import { isNewerFirmware } from "#src/services/device-ota/firmware-offer.ts";
import { type FirmwareStatus, isInstalling, readFirmwareStatus } from "#src/services/device-ota/firmware-status.ts";
import type { OtaSource } from "#src/services/device-ota/ota-request.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { isFirmwareOtaRuntime, useDeviceOtaStore } from "./store.ts";

/** The order in which statuses were asked for or came by themselves, for each device. */
let turn = 0;
const taken = new Map<string, number>();
const reads = new OneForAll<FirmwareStatus | undefined, OtaSource>();

/** Takes what a device says of itself, unless something newer is known. */
export function takeStatus(sn: string, status: FirmwareStatus, askedAt = ++turn): boolean {
  if (askedAt < (taken.get(sn) ?? 0)) return false;
  taken.set(sn, askedAt);
  const { change, upgradesBySn, setUpgrade } = useDeviceOtaStore.getState();
  const { currentVersion } = status;
  change(sn, { status, statusNeedsSync: false, ...(currentVersion && { currentVersion }) });
  const known = upgradesBySn[sn];
  // It may have been begun elsewhere.
  if (isInstalling(status) && !(known?.sawInstalling && !known.isSilent))
    setUpgrade(sn, {
      ...known,
      updatedAt: known?.updatedAt ?? Date.now(),
      target: known?.target ?? status.targetVersion,
      from: known?.from ?? currentVersion,
      sawInstalling: true,
      isSilent: false,
    });
  if (isFirmwareOtaRuntime(status)) withdrawInstalled(sn);
  return true;
}

/** What a device has installed isn't offered any more, however it got there. */
export function withdrawInstalled(sn: string): void {
  const { bySn, upgradesBySn, change } = useDeviceOtaStore.getState();
  const { latest, currentVersion } = bySn[sn] ?? {};
  // It may still go back to the old one.
  if (!latest || !currentVersion || upgradesBySn[sn] || isNewerFirmware(latest, currentVersion)) return;
  change(sn, { latest: undefined, checkState: "latest" });
}

/** Asks a device how far it is; all who ask meanwhile get the same answer. Undefined while it is silent. */
export function readStatus(source: OtaSource): Promise<FirmwareStatus | undefined> {
  const sn = canonicalSn(source.deviceSn) ?? "";
  return reads.run(source, async () => {
    const askedAt = ++turn;
    const status = await readFirmwareStatus(source).catch(() => undefined);
    if (status && takeStatus(sn, status, askedAt)) return status;
    const { status: newer } = useDeviceOtaStore.getState().bySn[sn] ?? {};
    return status && (newer as FirmwareStatus | undefined);
  });
}

/** Whether the device writes its system now, as far as it has said. */
export const isFirmwareBusy = (sn: string): boolean => {
  const { status } = useDeviceOtaStore.getState().bySn[sn] ?? {};
  return status !== undefined && isFirmwareOtaRuntime(status) && status.busy === true;
};
