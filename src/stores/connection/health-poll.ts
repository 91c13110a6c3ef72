import { type LocalServerClient, OtherDeviceError } from "#src/services/local-server/index.ts";
import { reportDeviceUnboundObserved } from "#src/utils/connection/index.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { isDeviceOtaConnectionProtected, lookForUpgrade } from "../device-ota/index.ts";
import { reconsiderDeferredReconnect, requestDestructiveReconnect } from "./destructive-reconnect.ts";
import { useConnectionStore } from "./store.ts";

const INTERVAL_MS = 15_000;
const PROBE_MS = 5000;
const MOST_FAILURES = 3;
/** Between two looks at a device whose services are away. It may be silent for two seconds before it counts as gone. */
const AGAIN_MS = 1100;

type Watch = {
  client: LocalServerClient;
  end: () => void;
  failures: number;
  healthyAt: number;
  /** The device's services are away, and are looked for. */
  isWaiting: boolean;
  /** Nobody answered when it was asked last. */
  isSilent: boolean;
};

let watch: Watch | undefined;

/** Asks the connected device now and then whether it is well, while somebody can see the page. */
export function startHealthPoll(client: LocalServerClient): void {
  stopHealthPoll();
  const own: Watch = {
    client,
    end: whileSeen(() => void look(own), { everyMs: INTERVAL_MS }),
    failures: 0,
    healthyAt: performance.now(),
    isWaiting: false,
    isSilent: false,
  };
  watch = own;
}

export function stopHealthPoll(): void {
  watch?.end();
  watch = undefined;
}

/** Whether the device answered this client when it was last asked, a moment ago. */
export const isKnownHealthy = (client: LocalServerClient): boolean =>
  watch?.client === client &&
  !watch.isSilent &&
  watch.failures === 0 &&
  performance.now() - watch.healthyAt < 2 * INTERVAL_MS;

/** The connection still stands, but nobody answers at its address. */
export const isDeviceSilent = (): boolean => watch?.isSilent === true;

/**
 * A socket to the device can't be opened, or the device isn't well: its services may be starting anew. Sockets and reads
 * then try again at ever longer intervals; all of them go on as soon as the services are back.
 */
export async function awaitServices(): Promise<void> {
  const own = watch;
  if (!own || own.isWaiting) return;
  own.isWaiting = true;
  const isBack = await servicesAreBack(own);
  own.isWaiting = false;
  if (!isBack) return;
  // To everyone who waits for the device this is its return.
  useConnectionStore.setState({ phase: "reconnecting" });
  useConnectionStore.setState({ phase: "connected" });
}

/** False when they were never away, or when the connection itself has ended. */
async function servicesAreBack(own: Watch): Promise<boolean> {
  const { client } = own;
  for (let [wasAway, silences] = [false, 0]; ; wasAway = true) {
    const readiness = await client.probeGatewayReadiness({ timeoutMs: PROBE_MS });
    own.isSilent = readiness === "unreachable";
    if (watch?.client !== client || useConnectionStore.getState().phase !== "connected") return false;
    if (readiness === "ready") {
      if (!wasAway) proveToken(client);
      return wasAway;
    }
    silences = readiness === "unreachable" ? silences + 1 : 0;
    // The application's host sees for itself that a device has gone.
    if (!desktop() && silences >= MOST_FAILURES) requestDestructiveReconnect("health-fail");
    await pause(AGAIN_MS);
  }
}

/**
 * Sockets aren't told why they were refused. A device that has started anew knows no token any more; this read is refused
 * for that, too, and gets the next one.
 */
function proveToken(client: LocalServerClient): void {
  client.getDeviceInfo({ timeoutMs: PROBE_MS }).catch(lookIntoRefusal);
}

/** The device isn't the account's any more, or isn't at this address: then it is looked for elsewhere. */
function lookIntoRefusal(error: unknown): void {
  if (error instanceof OtherDeviceError) requestDestructiveReconnect("other-device");
  else reportDeviceUnboundObserved(error);
}

async function look(own: Watch): Promise<void> {
  // The host knows that there is no way. It finds the next one, and nothing is gained by beginning anew.
  if (useConnectionStore.getState().phase !== "connected") return;
  const readiness = await own.client.probeGatewayReadiness({ timeoutMs: PROBE_MS });
  own.isSilent = readiness === "unreachable";
  if (readiness !== "ready") await lookForUpgrade(own.client);
  if (watch !== own) return;
  const isUpgrading = readiness === "gateway_only" && isDeviceOtaConnectionProtected(own.client.deviceSn);
  // Without a token the next request would have to wait for one, and only this tells that the device was unbound.
  if (readiness === "ready" && !own.client.getAuthToken())
    own.client.ensureAuth({ timeoutMs: INTERVAL_MS }).catch(lookIntoRefusal);
  if (readiness === "ready" || isUpgrading) {
    own.failures = 0;
    own.healthyAt = performance.now();
    if (!isUpgrading) reconsiderDeferredReconnect();
    return;
  }
  void awaitServices();
  own.failures += 1;
  if (own.failures >= MOST_FAILURES) requestDestructiveReconnect("health-fail");
}
