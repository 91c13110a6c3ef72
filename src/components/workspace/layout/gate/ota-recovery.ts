import { useCallback, useRef } from "react";
import { canonicalSn } from "#shared/device-serial.ts";
import type { ConnectionPhase } from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";

type OtaState = ReturnType<typeof useDeviceOtaStore.getState>;

/** Whether the device is away because of an upgrade, whose own screens then speak of it. */
export function firmwareOwnsRecovery({ bySn, isUpgrading }: OtaState, deviceSn: string | null): boolean {
  const sn = canonicalSn(deviceSn);
  if (!sn) return false;
  // Who has been silent for too long is away like any other device.
  return isUpgrading(sn) || bySn[sn]?.completedRecovery !== undefined;
}

/** Keeps the gate from telling what the firmware's own screens tell already. */
export function useOtaConnectionRecovery(deviceSn: string | null, phase: ConnectionPhase) {
  const remembered = useRef<string>(null);

  /** True when the caller has nothing to say about this loss or return of the device. */
  const consumeRecoveryNotification = useCallback((): boolean => {
    const sn = canonicalSn(deviceSn) ?? null;
    const ota = useDeviceOtaStore.getState();
    if (sn && firmwareOwnsRecovery(ota, sn)) {
      if (ota.bySn[sn]?.completedRecovery) remembered.current = sn;
      return true;
    }
    const isSame = remembered.current !== null && remembered.current === sn;
    if (isSame && phase !== "connected") return false;
    remembered.current = null;
    return isSame;
  }, [deviceSn, phase]);

  const resetRecoveryNotification = useCallback(() => {
    remembered.current = null;
  }, []);
  return { consumeRecoveryNotification, resetRecoveryNotification };
}
