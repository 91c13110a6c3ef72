import type { PublicWay } from "#shared/bridge/obsidian-calls.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { snMatches } from "#shared/device-serial.ts";
import { uniqueLocalIpv6 } from "#shared/ipv6.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { privateAddress } from "#src/utils/private-address.ts";
import { acquireDeviceTunnelAccess, getCurrentDeviceTunnelAddress, tunnelRegion } from "./tunnel-access.ts";

const ADDRESS_MS = 5000;
const WAY_MS = 8000;

/** The cloud's grants name the device's host only. */
const folderOf = (address: string): string =>
  URL.parse(address)?.pathname === "/" ? new URL("/dav/", address).href : address;

/** With which right the device opens its folder for programs that are elsewhere, and at which address. */
export async function publicWayOf(client: LocalServerClient, repair = false): Promise<PublicWay> {
  const given = { region: tunnelRegion(), timeoutMs: WAY_MS, repair, repairIfRequired: true };
  const { grant, base_url, region } = await acquireDeviceTunnelAccess(client, given);
  return { address: folderOf(base_url), region, ...(grant && { grant }) };
}

/** Where the device's folder is in the user's own network, as the device says. */
export async function homeFolderOf(client: LocalServerClient): Promise<string | undefined> {
  const { device_sn: sn, ip_address1: first = "", ip_address2: second = "" } = await client.getDeviceInfo();
  if (sn !== undefined && !snMatches(sn, client.deviceSn)) return undefined;
  // A device that can't say it is reached there itself.
  const here = URL.parse(client.baseUrl);
  const reached = here?.protocol === "http:" && here.port === String(DEVICE_API_PORT) ? here.hostname : undefined;
  // Somebody may have to type it.
  const short = privateAddress(first) ?? privateAddress(second);
  const address = short ?? uniqueLocalIpv6(first) ?? uniqueLocalIpv6(second) ?? reached;
  return address && `http://${address}:${DEVICE_API_PORT}/dav/`;
}

export type PublicFolder = { isOn: boolean; isRunning: boolean; address: string };

/** Null for a device that has no public address. */
export async function readPublicFolder(client: LocalServerClient): Promise<PublicFolder | null> {
  try {
    const { enabled, running } = await client.getTunnelState();
    const isOn = enabled === true;
    const address = isOn ? await getCurrentDeviceTunnelAddress(client, { timeoutMs: ADDRESS_MS }).catch(() => "") : "";
    return { isOn, isRunning: isOn && running !== false, address: address && folderOf(address) };
  } catch (error) {
    if (httpStatusOf(error) === 404) return null;
    throw error;
  }
}

/** Answers the address, once the device says that the way is open. */
export async function openPublicFolder(client: LocalServerClient, repair = false): Promise<string> {
  const { address, region, grant } = await publicWayOf(client, repair);
  const state = await client.setTunnelState(true, grant, region, { reuseCurrentGrant: !grant });
  if (state?.enabled === false || state?.running === false) throw new Error("the way stays closed");
  return address;
}
