import { useSyncExternalStore } from "react";
import { captureDeviceSessionScope } from "#src/services/local-server/index.ts";
import {
  computerTimezone,
  deviceTimezone,
  isSameClock,
  learnDeviceTimezone,
  onDeviceTimezone,
} from "#src/utils/schedule/zones.ts";
import { useConnectionStore } from "../connection/index.ts";

/** Asks for it with each connection, as long as the page lives. Whoever sets it tells `learnDeviceTimezone`. */
export function startDeviceTimezone(): () => void {
  let deviceSn: string | undefined;
  const read = async () => {
    const client = useConnectionStore.getState().result?.client;
    if (!client) return;
    if (deviceSn !== client.deviceSn) learnDeviceTimezone(undefined);
    deviceSn = client.deviceSn;
    const session = captureDeviceSessionScope();
    try {
      const { timezone } = await client.getDeviceTimeSettings();
      session?.commit(() => learnDeviceTimezone(timezone));
    } catch (error) {
      console.warn("[schedule] the device's time zone isn't known:", error);
    }
  };
  void read();
  return useConnectionStore.subscribe(({ result }, before) => {
    if (result?.client !== before.result?.client) void read();
  });
}

/** The zone in which tasks are planned and read. */
export const useDeviceTimezone = (): string => useSyncExternalStore(onDeviceTimezone, deviceTimezone);

/** A zone whose clocks show another time than this computer's. */
export const isForeignZone = (timezone: string): boolean => !isSameClock(timezone, computerTimezone());
