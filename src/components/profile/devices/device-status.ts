import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { desktop } from "#src/utils/desktop.ts";

/** What is known of a device; nothing while nobody has asked yet. */
export type DeviceStatus = "updating" | "connected" | "connecting" | "ready" | "away" | undefined;

/** After that nobody knows any more whether the device is still there. */
const MAX_AGE_MS = 180_000;

/** How each of the account's devices stands to the workspace. */
export function useDeviceStatus(): (deviceSn: string) => DeviceStatus {
  const { phase, result, targetSn, routesBySn, presenceBySn } = useConnectionStore();
  const switchingSn = useRelayStore((state) => state.switchingDeviceSn);
  const upgrades = useDeviceOtaStore(({ upgradesBySn }) => upgradesBySn);
  const awaitedSn = switchingSn ?? (isConnecting(phase) ? (targetSn ?? result?.deviceSn) : null);
  const now = useNow(15_000);
  const presence = (sn: string): DeviceStatus => {
    const route = routesBySn[sn];
    if (desktop()) return route === undefined ? undefined : route ? "ready" : "away";
    const { outcome, checkedAt = 0 } = presenceBySn[sn] ?? {};
    if (now - checkedAt >= MAX_AGE_MS) return undefined;
    return outcome === "reachable" ? "ready" : outcome === "unreachable" ? "away" : undefined;
  };
  return (deviceSn) => {
    // It comes and goes meanwhile, which is part of the work.
    if (upgrades[canonicalSn(deviceSn) ?? ""]?.isSilent === false) return "updating";
    if (snMatches(awaitedSn, deviceSn)) return "connecting";
    const isInUse = !awaitedSn && phase === "connected" && snMatches(result?.deviceSn, deviceSn);
    return isInUse ? "connected" : presence(canonicalSn(deviceSn) ?? "");
  };
}
