import type { PublicWay } from "#shared/bridge/obsidian-calls.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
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
