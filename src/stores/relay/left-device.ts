import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { filledText } from "#shared/readers.ts";
import { Scope } from "#shared/scope.ts";
import { again } from "#src/services/page/again.ts";
import {
  deleteOwnedRecord,
  readOwnedRecord,
  subscribeSessionEpochBoundary,
  writeOwnedRecord,
} from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isDeviceSilent, useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "./store.ts";

const LOOK_EVERY_MS = 60_000;
const stored = filledText(200);
const kept = () => ({ sn: stored(readOwnedRecord(STORAGE_KEYS.leftDevice)), isBack: false });

/** The device that the user has left because it didn't answer, also after a restart, and whether it answers again. */
export const useLeftDevice = create<{ sn: string | undefined; isBack: boolean }>(kept);

function leave(sn: string | undefined): void {
  if (sn) writeOwnedRecord(STORAGE_KEYS.leftDevice, sn);
  else deleteOwnedRecord(STORAGE_KEYS.leftDevice);
  useLeftDevice.setState({ sn, isBack: false });
}

async function look(): Promise<void> {
  const { sn, isBack } = useLeftDevice.getState();
  const { devices, probeDeviceReachability } = useRelayStore.getState();
  if (!sn || isBack || !devices.some(({ device_sn }) => snMatches(device_sn, sn))) return;
  const { outcome } = await probeDeviceReachability(sn);
  if (outcome === "reachable" && useLeftDevice.getState().sn === sn) useLeftDevice.setState({ isBack: true });
}

/** Remembers which device was left and why. Whoever goes from one that answers has chosen, and misses none. */
export function followLeftDevice(): () => void {
  const life = new Scope();
  let from: { sn: string; isSilent: boolean } | undefined;
  life.add(
    useRelayStore.subscribe(({ switchingDeviceSn: to }, before) => {
      if (to === before.switchingDeviceSn) return;
      const { phase, result, targetSn } = useConnectionStore.getState();
      const sn = result?.deviceSn ?? targetSn;
      if (to !== null) from = sn ? { sn, isSilent: phase !== "connected" || isDeviceSilent() } : undefined;
      else if (from && phase === "connected" && sn && !snMatches(sn, from.sn))
        leave(from.isSilent ? from.sn : undefined);
    }),
  );
  life.add(subscribeSessionEpochBoundary(() => useLeftDevice.setState(kept())));
  const ask = () =>
    void look().catch((error: unknown) => console.info("[relay] can't tell whether a device is back:", error));
  life.add(again(LOOK_EVERY_MS, ask));
  life.add(
    useRelayStore.subscribe(({ devicesResolved }, before) => devicesResolved && !before.devicesResolved && ask()),
  );
  ask();
  return () => life.end();
}
