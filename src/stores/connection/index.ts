import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { NetworkChange } from "#src/services/page/network-monitor.ts";
import { desktop } from "#src/utils/desktop.ts";
import { connectionActions } from "./attempts.ts";
import { type ConnectionState, disconnected } from "./state.ts";

export type { ConnectionResult } from "#src/utils/connection/index.ts";
export type { ConnectFeedback, ConnectionIntent, ConnectionPhase, ConnectionState, ConnectOptions } from "./state.ts";

export const useConnectionStore = create<ConnectionState>((_set, _get, store) => ({
  ...disconnected,
  routesBySn: {},
  ...connectionActions(store),
}));

/** Whether the device can be worked with now. */
export const selectIsConnected = ({ phase }: ConnectionState): boolean => phase === "connected";

/** The API of the connected device. Every connection brings a new client. */
export const useLocalServerClient = (): LocalServerClient | undefined =>
  useConnectionStore(({ result }) => result?.client);

export const getCurrentLocalServerClient = (): LocalServerClient | undefined =>
  useConnectionStore.getState().result?.client;

/**
 * The result turns true once the page no longer works with that device as it did now. Another way to the same device
 * changes nothing.
 */
export function makeConnectionGuard(deviceSn: string): () => boolean {
  const scope = captureDeviceSessionScope();
  return () => !scope?.isCurrent() || !snMatches(scope.deviceSn, deviceSn);
}

/** Where the application reaches the device now. */
export async function currentDesktopBaseUrl(deviceSn: string): Promise<string> {
  const route = await desktop()?.deviceConnections?.currentRoute?.(deviceSn);
  if (!route) throw new Error("No verified device route");
  return route.baseUrl;
}

/** Looks whether the connection to the device survived a change of the network. There is no connection yet. */
export function handleConnectionNetworkChange(_reason: NetworkChange): void {}
