import type { DesktopRoute } from "#shared/device-route.ts";
import { desktop } from "../desktop.ts";
import { withinTime } from "#shared/within-time.ts";
import { timeBudget } from "../time-budget.ts";
import { type ConnectionResult, desktopRouteResult } from "./connection-result.ts";
import { NoWayError } from "./no-way-error.ts";
import { reportDeviceUnboundObserved } from "./unbound-device.ts";

const DEADLINE_MS = 30_000;

/**
 * Lets the host find a way to the device and gets this window's token for it. The result is ready to be used; nothing
 * of what the page is connected to has changed.
 */
export async function prepareDesktopConnection(
  deviceSn: string,
  onLocalNetworkFailure?: () => void,
): Promise<ConnectionResult> {
  const timeLeft = timeBudget(DEADLINE_MS);
  try {
    const answer = await desktop()?.deviceConnections?.prepare?.(
      deviceSn,
      Date.now() + DEADLINE_MS,
      onLocalNetworkFailure !== undefined,
    );
    if (answer?.attemptedLan && !answer.route) onLocalNetworkFailure?.();
    return await authorized(deviceSn, verified(answer?.route), timeLeft());
  } catch (error) {
    reportDeviceUnboundObserved(error);
    throw error;
  }
}

function verified(route: DesktopRoute | null | undefined): DesktopRoute {
  if (!route) throw new NoWayError("No verified device route");
  return route;
}

async function authorized(deviceSn: string, route: DesktopRoute, timeoutMs: number): Promise<ConnectionResult> {
  const late = () => new NoWayError("Device connection timed out", "timeout");
  const result = desktopRouteResult(deviceSn, route);
  const authorize = async () => {
    await result.client.ensureAuth({ timeoutMs });
    // The way may have changed meanwhile.
    const current = verified(await desktop()?.deviceConnections?.currentRoute?.(deviceSn));
    return isSameRoute(current, result) ? result : desktopRouteResult(deviceSn, current);
  };
  return withinTime(timeoutMs, authorize(), late);
}

export const isSameRoute = (a: DesktopRoute, b: Pick<ConnectionResult, "baseUrl" | "transferBaseUrl">): boolean =>
  a.baseUrl === b.baseUrl && a.transferBaseUrl === b.transferBaseUrl;
