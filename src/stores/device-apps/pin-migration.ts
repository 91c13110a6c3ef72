import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { isMissingRouteError } from "#src/services/local-server/index.ts";
import { findLiveApp, isNasAppErrorCode } from "./app-instances.ts";
import { arePinsMoved, markPinsMoved, readPins } from "./local-pins.ts";

export const PINS_FULL = 99_003;

type PinGateway = {
  setPinned: (name: string, pinned: boolean) => Promise<DeviceApp | undefined>;
  patchApp: (app: DeviceApp, fields: Partial<DeviceApp>) => void;
};

const tried = new Set<string>();
const withoutPins = new Set<string>();

/** The device is too old to keep pins. Asked anew with the next page: an update brings them. */
export const keepsNoPins = (deviceSn: string): boolean => withoutPins.has(deviceSn);
export const markWithoutPins = (deviceSn: string): void => void withoutPins.add(deviceSn);

/**
 * Pins were once kept on this computer alone. They move to the device one after the other, the oldest first: it stamps
 * the time itself, so that the order stays. Answers whether the device's pins are the true ones now.
 */
export async function migrateLocalAppPinsToServer(
  deviceSn: string,
  apps: readonly DeviceApp[],
  { setPinned, patchApp }: PinGateway,
): Promise<boolean> {
  if (!deviceSn) return false;
  if (arePinsMoved(deviceSn)) return true;
  if (tried.has(deviceSn)) return false;
  tried.add(deviceSn);
  let hasFailed = false;
  for (const { name } of readPins(deviceSn).toReversed()) {
    const app = findLiveApp(apps, name);
    if (!app || app.is_pinned) continue;
    try {
      const answer = await setPinned(name, true);
      patchApp(app, { is_pinned: answer?.is_pinned ?? true, pinned_at: answer?.pinned_at || new Date().toISOString() });
    } catch (error) {
      if (isMissingRouteError(error)) {
        markWithoutPins(deviceSn);
        return false;
      }
      // A full device would refuse for ever, and bring back at every start what was unpinned meanwhile.
      if (isNasAppErrorCode(error, PINS_FULL)) break;
      hasFailed = true;
    }
  }
  if (!hasFailed) markPinsMoved(deviceSn);
  return !hasFailed;
}
