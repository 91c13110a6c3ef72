import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { type ConnectionPhase, type ConnectionResult, useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";

export type ConnectionSnapshot = {
  phase: ConnectionPhase;
  result: ConnectionResult | null;
  targetSn: string | null;
  /** Undefined while nobody knows. */
  hasRoute: boolean | undefined;
  switchingDeviceSn: string | null;
};

export function connectionSnapshot(): ConnectionSnapshot {
  const { phase, result, targetSn, routesBySn } = useConnectionStore.getState();
  const hasRoute = desktop() ? hostHasRoute(routesBySn[canonicalSn(targetSn) ?? ""]) : pageHasRoute(phase, result);
  return { phase, result, targetSn, hasRoute, switchingDeviceSn: useRelayStore.getState().switchingDeviceSn };
}

const hostHasRoute = (route: object | null | undefined) => (route === undefined ? undefined : route !== null);

/** In a browser nobody watches the routes; only the page's own attempts tell of them. */
function pageHasRoute(phase: ConnectionPhase, result: ConnectionResult | null): boolean | undefined {
  if (phase === "failed") return false;
  return phase === "connected" && result?.client ? true : undefined;
}

/** Whether the device that is wanted can be worked with now. */
export const isConnectionReady = ({ phase, result, targetSn, hasRoute }: ConnectionSnapshot): boolean =>
  phase === "connected" && hasRoute === true && result !== null && snMatches(result.deviceSn, targetSn);

export function subscribeToConnection(changed: () => void): () => void {
  const ends = [useConnectionStore.subscribe(changed), useRelayStore.subscribe(changed)];
  return () => ends.forEach((end) => end());
}
