import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { reportDeviceUnboundObserved } from "#src/utils/connection/index.ts";
import { isDeviceOtaConnectionProtected } from "../device-ota/index.ts";
import { reconsiderDeferredReconnect, requestDestructiveReconnect } from "./destructive-reconnect.ts";
import { useConnectionStore } from "./store.ts";

const INTERVAL_MS = 15_000;
const PROBE_MS = 5000;
const MOST_FAILURES = 3;

type Watch = { client: LocalServerClient; timer: ReturnType<typeof setInterval>; failures: number; healthyAt: number };

let watch: Watch | undefined;

/** Asks the connected device now and then whether it is well. */
export function startHealthPoll(client: LocalServerClient): void {
  stopHealthPoll();
  const own: Watch = {
    client,
    timer: setInterval(() => void look(own), INTERVAL_MS),
    failures: 0,
    healthyAt: performance.now(),
  };
  watch = own;
}

export function stopHealthPoll(): void {
  clearInterval(watch?.timer);
  watch = undefined;
}

/** Whether the device answered this client when it was last asked, a moment ago. */
export const isKnownHealthy = (client: LocalServerClient): boolean =>
  watch?.client === client && watch.failures === 0 && performance.now() - watch.healthyAt < 2 * INTERVAL_MS;

async function look(own: Watch): Promise<void> {
  // The host knows that there is no way. It finds the next one, and nothing is gained by beginning anew.
  if (useConnectionStore.getState().phase !== "connected") return;
  const readiness = await own.client.probeGatewayReadiness({ timeoutMs: PROBE_MS });
  if (readiness !== "ready") {
    const { noticeUpgrade } = await import("../device-ota/upgrade-watch.ts");
    await noticeUpgrade(own.client);
  }
  if (watch !== own) return;
  const isUpgrading = readiness === "gateway_only" && isDeviceOtaConnectionProtected(own.client.deviceSn);
  // Without a token the next request would have to wait for one, and only this tells that the device was unbound.
  if (readiness === "ready" && !own.client.getAuthToken())
    own.client.ensureAuth({ timeoutMs: INTERVAL_MS }).catch(reportDeviceUnboundObserved);
  if (readiness === "ready" || isUpgrading) {
    own.failures = 0;
    own.healthyAt = performance.now();
    if (!isUpgrading) reconsiderDeferredReconnect();
    return;
  }
  own.failures += 1;
  if (own.failures >= MOST_FAILURES) requestDestructiveReconnect("health-fail");
}
