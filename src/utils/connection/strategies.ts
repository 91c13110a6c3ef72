import { createLocalServerClient, type LocalServerClient } from "#src/services/local-server/index.ts";
import { timeBudget } from "../time-budget.ts";
import { type ConnectionResult, directResult } from "./connection-result.ts";
import { type ConnectionEndpoint, resolveLanCandidates } from "./endpoint.ts";
import { assertEndpointIdentity } from "./identity-gate.ts";
import { firstFulfilled, firstUnbound, messageOf } from "./race.ts";
import { NoWayError } from "./no-way-error.ts";
import { reportDeviceUnboundObserved } from "./unbound-device.ts";

const AUTHORIZATION_MS = 10_000;

type Limited = { timeoutMs?: number };

/** Passes when the device is healthy at this address, is the one that is meant, and takes the account. */
async function enter(
  client: LocalServerClient,
  way: string,
  address: string,
  timeLeft: () => number,
  authorizationMs = timeLeft,
): Promise<void> {
  if (!(await client.checkHealth({ timeoutMs: timeLeft() }))) throw new NoWayError(`${address} unhealthy`);
  await assertEndpointIdentity(client, client.deviceSn, `${way} ${address}`, { timeoutMs: timeLeft() });
  await client.ensureAuth({ timeoutMs: authorizationMs() }).catch((error: unknown) => {
    reportDeviceUnboundObserved(error);
    throw error;
  });
}

/** Tries all known addresses on the local network at once. */
export const LanStrategy = {
  async connect(endpoint: ConnectionEndpoint, { timeoutMs = 3000 }: Limited = {}): Promise<ConnectionResult> {
    const candidates = resolveLanCandidates(endpoint);
    if (!candidates.length) throw new NoWayError("No candidate LAN IPs");
    const probe = async ({ host, port }: { host: string; port: number }) => {
      const client = createLocalServerClient(host, endpoint.deviceSn, port);
      // A device that has proven to be there gets its time for the account.
      await enter(client, "lan", `${host}:${port}`, timeBudget(timeoutMs), () => AUTHORIZATION_MS);
      return directResult("lan", client, { host, port });
    };
    const result = await firstFulfilled(candidates.map(probe), "All LAN probes failed").catch((all: AggregateError) => {
      const reasons = candidates.map(({ host, port }, at) => `${host}:${port}: ${messageOf(all.errors[at])}`);
      throw firstUnbound(all.errors) ?? new NoWayError(reasons.join("; ") || "LAN probes failed");
    });
    console.info(`[LAN] connected to ${result.host}:${result.port}`);
    return result;
  },
};

/** Tries the device's public address. */
export const CloudStrategy = {
  async connect(endpoint: ConnectionEndpoint, { timeoutMs = 5000 }: Limited = {}): Promise<ConnectionResult> {
    const { deviceSn, cloudHost: host, cloudPort: port } = endpoint;
    if (!host || !port) throw new NoWayError("No cloud endpoint");
    const client = createLocalServerClient(host, deviceSn, port);
    await enter(client, "cloud", `${host}:${port}`, timeBudget(timeoutMs));
    console.info(`[Cloud] connected to ${host}:${port}`);
    return directResult("cloud", client, { host, port });
  },
};
