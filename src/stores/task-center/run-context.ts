import { snKey, snMatches } from "#shared/device-serial.ts";
import type { RunContext } from "#shared/bridge/task-calls.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type ConnectionState, getCurrentLocalServerClient, selectIsConnected } from "#src/stores/connection/index.ts";

export type DeviceSession = { [Key in keyof RunContext]-?: string };

/** What the host needs to move files of this device. */
export async function prepareFileTransferContext(client: LocalServerClient): Promise<DeviceSession> {
  await client.ensureAuth();
  const accessToken = client.getAuthToken();
  if (!accessToken) throw new Error("no device session");
  return { baseUrl: client.baseUrl, deviceSn: client.deviceSn, accessToken };
}

/** The task's device isn't the one that the page works with, or none is. */
export class NotConnectedError extends Error {}

/** The session of the device that a task belongs to. The page works with one device at a time. */
export async function ensureTaskRunContext(deviceSn: string | undefined): Promise<DeviceSession> {
  const client = getCurrentLocalServerClient();
  if (!client || (deviceSn !== undefined && !snMatches(deviceSn, client.deviceSn))) throw new NotConnectedError();
  return prepareFileTransferContext(client);
}

/** Whether something can be sent to the connected device right now. */
export const isDeviceReady = (state: ConnectionState): boolean =>
  selectIsConnected(state) && state.result !== null && state.routesBySn[snKey(state.result.deviceSn)] !== null;
