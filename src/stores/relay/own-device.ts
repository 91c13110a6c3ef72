import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { filledText, readJson, record } from "#shared/readers.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";

/** Outlives a reload, in this window alone. */
const KEY = "morvane_window_device";
const kept = record({ owner: filledText(1024), deviceSn: canonicalSn });

const keptDevice = () => readJson(sessionStorage.getItem(KEY) ?? "", kept);

/** The device that this window goes on with when it is loaded again, whatever others have changed to since. */
export function ownDeviceSn(owner: string): string | undefined {
  if (isDetachedChat()) return canonicalSn(new URLSearchParams(location.search).get("detachedDeviceSn"));
  const own = keptDevice();
  return own?.owner === owner ? own.deviceSn : undefined;
}

export function keepOwnDevice(owner: string, deviceSn: string): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ owner, deviceSn }));
  } catch {
    // The next load begins with the device that was connected last in any window.
  }
}

/** Whichever it is, or only this one. */
export function forgetOwnDevice(deviceSn?: string): void {
  if (deviceSn === undefined || snMatches(keptDevice()?.deviceSn, deviceSn)) sessionStorage.removeItem(KEY);
}
