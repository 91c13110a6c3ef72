import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { updateDeviceSessionClient } from "#src/services/local-server/index.ts";
import { desktopRouteResult, isSameRoute } from "#src/utils/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { isConnecting } from "./state.ts";
import { useConnectionStore } from "./store.ts";

/** The way to this device has changed, and the connection hasn't followed yet. */
let pendingSn: string | undefined;

/** Keeps up with what the host knows of the ways to all devices. */
export function followHostRoutes(): () => void {
  const end = desktop()?.deviceConnections?.onRouteChanged?.(({ sn, route }) => {
    const { targetSn, routesBySn } = useConnectionStore.getState();
    // The host tells its ways again with every list of devices, and no device is better for that.
    if (sn in routesBySn && JSON.stringify(routesBySn[sn]) === JSON.stringify(route)) return;
    if (snMatches(sn, targetSn)) pendingSn = sn;
    useConnectionStore.setState(({ routesBySn }) => ({ routesBySn: { ...routesBySn, [sn]: route } }));
    applyPendingDesktopRoute();
  });
  return () => {
    pendingSn = undefined;
    end?.();
  };
}

/** Whether the host can reach the device that this page wants. */
export function hostHasRoute(): boolean {
  const { targetSn, routesBySn } = useConnectionStore.getState();
  return Boolean(routesBySn[canonicalSn(targetSn) ?? ""]);
}

/** Moves the connection to the host's present way. Work that runs goes on there. Waits for an attempt that runs. */
export function applyPendingDesktopRoute(): void {
  const { phase, targetSn, result, routesBySn, reconnect } = useConnectionStore.getState();
  if (pendingSn === undefined || isConnecting(phase)) return;
  const sn = pendingSn;
  pendingSn = undefined;
  if (!snMatches(sn, targetSn)) return;
  const route = routesBySn[sn];
  if (!route) {
    useConnectionStore.setState({ phase: "failed" });
  } else if (!result?.client.getAuthToken()) {
    void reconnect({ automatic: true });
  } else if (isSameRoute(route, result)) {
    if (phase !== "connected") useConnectionStore.setState({ phase: "connected", error: "" });
  } else {
    const moved = desktopRouteResult(result.deviceSn, route);
    if (updateDeviceSessionClient(moved.client))
      useConnectionStore.setState({ phase: "connected", result: moved, error: "" });
  }
}
