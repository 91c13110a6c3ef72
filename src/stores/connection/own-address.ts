import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { isLocalIpv4 } from "#shared/ipv4.ts";
import { rememberRecentLanEndpoint } from "#src/services/devices/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { standingNow } from "#src/utils/session/index.ts";
import type { ConnectionResult } from "./state.ts";

/**
 * Whichever way the device is reached, it says where it is on the local network. So the shortest way is found when the
 * user comes home, also if the account's list doesn't know it.
 */
export async function rememberSelfReportedLanIp({ client, deviceSn, mode, port }: ConnectionResult): Promise<void> {
  const { isOver } = standingNow();
  try {
    const { ip_address1, ip_address2 } = await client.getDeviceInfo();
    if (isOver()) return;
    const named = [ip_address1, ip_address2].filter((ip) => ip !== undefined);
    // Only simulated devices live on addresses of this computer.
    const ip = named.find((ip) => isLocalIpv4(ip)) ?? named.find((ip) => isLocalIpv4(ip, true));
    if (!ip) return console.warn(`[connection] ${deviceSn} names no address on the local network`);
    // The port of a tunnel or of a public address means nothing there.
    const lanPort = mode === "lan" ? port : undefined;
    rememberRecentLanEndpoint(deviceSn, ip, lanPort);
    await desktop()?.deviceConnections?.reportLanAddress?.(deviceSn, ip, lanPort ?? DEVICE_API_PORT);
    console.info(`[connection] cached self-reported LAN ip for ${deviceSn}: ${ip} (via ${mode})`);
  } catch (error) {
    console.warn("[connection] self-report LAN IP failed (ignored)", error);
  }
}
