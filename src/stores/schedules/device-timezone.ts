import { useSyncExternalStore } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import {
  computerTimezone,
  deviceTimezone,
  isSameClock,
  learnDeviceTimezone,
  onDeviceTimezone,
  toldTimezone,
} from "#src/utils/schedule/zones.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { useConnectionStore } from "../connection/index.ts";

const otherWindows = windowChannel<{ deviceSn: string; timezone: string }>("morvane_device_timezone");

/** Somebody has set the clock of the device that this window works with. It holds in every window at once. */
export function tellDeviceTimezone(deviceSn: string, timezone: string): void {
  learnDeviceTimezone(timezone);
  otherWindows.tell({ deviceSn, timezone });
}

export async function readDeviceTimezone(client: LocalServerClient): Promise<void> {
  const session = captureDeviceSessionScope();
  const { timezone } = await client.getDeviceTimeSettings();
  session?.commit(() => learnDeviceTimezone(timezone));
}

/** Asks for it with each connection, as long as the page lives. Whoever sets it tells `tellDeviceTimezone`. */
export function startDeviceTimezone(): () => void {
  let deviceSn: string | undefined;
  const read = async () => {
    const client = useConnectionStore.getState().result?.client;
    if (!client) return;
    if (deviceSn !== client.deviceSn) learnDeviceTimezone(undefined);
    deviceSn = client.deviceSn;
    try {
      await readDeviceTimezone(client);
    } catch (error) {
      console.warn("[schedule] the device's time zone isn't known:", error);
    }
  };
  void read();
  const unhear = otherWindows.hear((news) => {
    if (snMatches(news.deviceSn, deviceSn)) learnDeviceTimezone(news.timezone);
  });
  const unfollow = useConnectionStore.subscribe(({ result }, before) => {
    if (result?.client !== before.result?.client) void read();
  });
  return () => {
    unhear();
    unfollow();
  };
}

/** The zone in which tasks are planned and read. */
export const useDeviceTimezone = (): string => useSyncExternalStore(onDeviceTimezone, deviceTimezone);

/** The same for whoever sets it, without a guess. */
export const useToldTimezone = (): string | undefined => useSyncExternalStore(onDeviceTimezone, toldTimezone);

/** A zone whose clocks show another time than this computer's. */
export const isForeignZone = (timezone: string): boolean => !isSameClock(timezone, computerTimezone());
