import { canonicalSn } from "#shared/device-serial.ts";
import { type FirmwareStatus, readFirmwareStatus } from "#src/services/device-ota/firmware-status.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getSessionEpoch } from "#src/utils/session/index.ts";
import { isFirmwareOtaRuntime, useDeviceOtaStore } from "./store.ts";

const LOOK_EVERY_MS = 5000;
/** A device that says nothing for so long isn't just starting again. */
const LONGEST_SILENCE_MS = 15 * 60_000;
const ACTIVE = new Set(["upgrading", "rebooting", "rollbacking", "rolling_back"]);

const isInstalling = (status: FirmwareStatus | undefined): status is FirmwareStatus =>
  status !== undefined && isFirmwareOtaRuntime(status) && (ACTIVE.has(status.state) || status.rebooting);

/**
 * For a device whose services have stopped answering: finds out whether it installs its firmware, and follows that
 * until it can be worked with again.
 */
export async function noticeUpgrade(client: LocalServerClient): Promise<void> {
  const sn = canonicalSn(client.deviceSn);
  if (!sn || useDeviceOtaStore.getState().isUpgrading(sn)) return;
  const epoch = getSessionEpoch();
  const status = await readFirmwareStatus(client).catch(() => undefined);
  if (isInstalling(status) && getSessionEpoch() === epoch) follow(client, sn, epoch);
}

function follow(client: LocalServerClient, sn: string, epoch: string): void {
  const mark = { deviceSn: sn, updatedAt: Date.now() };
  const { setState, getState } = useDeviceOtaStore;
  setState(({ upgradesBySn }) => ({ upgradesBySn: { ...upgradesBySn, [sn]: mark } }));
  let heardAt = performance.now();

  const isOver = async (): Promise<boolean> => {
    if (getSessionEpoch() !== epoch) return true;
    const status = await readFirmwareStatus(client).catch(() => undefined);
    if (status) heardAt = performance.now();
    // The firmware may be done before the device's other services are there again.
    if (status && !isInstalling(status)) return (await client.probeGatewayReadiness()) === "ready";
    return performance.now() - heardAt > LONGEST_SILENCE_MS;
  };
  const look = async () => {
    if (getState().upgradesBySn[sn] !== mark) return;
    if (!(await isOver())) {
      setTimeout(() => void look(), LOOK_EVERY_MS);
      return;
    }
    setState(({ upgradesBySn: { [sn]: _over, ...upgradesBySn } }) => ({ upgradesBySn }));
  };
  setTimeout(() => void look(), LOOK_EVERY_MS);
}
