import { create } from "zustand";
import type { DesktopRoute, RouteKind } from "#shared/device-route.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { NetworkChange } from "#src/services/page/network-monitor.ts";

export type ConnectionPhase =
  | "idle"
  | "discovering"
  | "connecting_lan"
  | "connecting_p2p"
  | "connecting_cloud"
  | "connected"
  | "reconnecting"
  | "failed";

/** The live connection to one device. */
export type ConnectionResult = {
  deviceSn: string;
  mode: RouteKind;
  baseUrl: string;
  client?: LocalServerClient | undefined;
};

/** What a screen wants to know of an attempt that it asked for. */
export type ConnectFeedback = {
  /** Nothing answered on the local network. */
  onLocalNetworkFailure?: (() => void) | undefined;
  /** The device belongs to another account by now. */
  onBindingRejected?: (() => void) | undefined;
};

export type ConnectionState = {
  phase: ConnectionPhase;
  result: ConnectionResult | null;
  /** The device that is connected, or is to be. */
  targetSn: string | null;
  activeAttemptId: string | null;
  /** What the host knows of the ways to each device: a route, none (null), or nothing yet (absent). */
  routesBySn: Readonly<Record<string, DesktopRoute | null>>;
  /** Settles when the attempt has ended; the state tells how. */
  reconnect: (feedback?: ConnectFeedback) => Promise<void>;
};

/** No device can be connected yet. */
export const useConnectionStore = create<ConnectionState>(() => ({
  phase: "idle",
  result: null,
  targetSn: null,
  activeAttemptId: null,
  routesBySn: {},
  reconnect: () => Promise.resolve(),
}));

/** Whether the device can be worked with now. */
export const selectIsConnected = ({ phase }: ConnectionState): boolean => phase === "connected";

/** Looks whether the connection to the device survived a change of the network. There is no connection yet. */
export function handleConnectionNetworkChange(_reason: NetworkChange): void {}
