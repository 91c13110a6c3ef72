import { readCloudHost } from "#shared/cloud-host-address.ts";
import {
  type DeviceBinding,
  getManualHint,
  getRecentLanEndpoint,
  type ManualHint,
} from "#src/services/devices/index.ts";
import { expectIdentity, identityKeyOf } from "#src/services/account/index.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import type { ConnectionResult } from "./connection-result.ts";
import { resolveDeferredCloudEndpoint, unlessCancelled } from "./deferred-cloud-endpoint.ts";
import {
  type ConnectionEndpoint,
  mergeDiscoveredLanEndpoint,
  resolveLanCandidates,
  withLanCandidate,
} from "./endpoint.ts";
import { discoverLanDevices } from "./lan-discovery.ts";
import { PresenceAuthUnavailableError, type PresenceVerdict, verifyPresence } from "./presence.ts";
import { firstFulfilled, raceTasks, type StrategyTask } from "./race.ts";
import { CloudStrategy, LanStrategy } from "./strategies.ts";

export type AttemptPhase = "discovering" | "connecting_lan" | "connecting_cloud";

type Known = {
  /** What the account's list says of the device. */
  binding?: DeviceBinding | undefined;
  manualHint?: ManualHint | undefined;
};

/** How long other ways only wait for the local network to fail. */
const LAN_FIRST_MS = 700;
const PROBE_MS = 3000;
/** For a device that was connected or is awaited: it may only be slow. */
const PATIENT_MS = 10_000;

/** One attempt of a page to reach a device without the host's help, or to find out whether it is there. */
export class ConnectionManager {
  readonly #onPhaseChange: (phase: AttemptPhase) => void;
  readonly #life = new AbortController();

  constructor(onPhaseChange: (phase: AttemptPhase) => void = () => {}) {
    this.#onPhaseChange = onPhaseChange;
  }

  /** Every wait ends with "connection cancelled". */
  abort(): void {
    this.#life.abort();
  }

  async connect(
    deviceSn: string,
    {
      onLocalNetworkFailure,
      isPatient = false,
      ...known
    }: Known & { onLocalNetworkFailure?: (() => void) | undefined; isPatient?: boolean } = {},
  ): Promise<ConnectionResult> {
    const { signal } = this.#life;
    this.#onPhaseChange("discovering");
    const endpoint = await this.#unlessAborted(this.discoverDevice(deviceSn, known));
    const limits = isPatient ? { timeoutMs: PATIENT_MS } : {};
    const tasks: StrategyTask[] = [{ mode: "cloud", outcome: connectCloud(endpoint, signal, limits) }];
    let lanFailed = false;
    if (resolveLanCandidates(endpoint).length) {
      this.#onPhaseChange("connecting_lan");
      const outcome = LanStrategy.connect(endpoint, limits);
      tasks.unshift({ mode: "lan", outcome });
      outcome.catch(() => {
        lanFailed = true;
        if (!signal.aborted) this.#onPhaseChange("connecting_cloud");
      });
    } else this.#onPhaseChange("connecting_cloud");
    try {
      return await this.#unlessAborted(raceTasks(tasks, "lan", LAN_FIRST_MS));
    } catch (error) {
      if (lanFailed && !signal.aborted) onLocalNetworkFailure?.();
      throw error;
    }
  }

  /** Gathers where the device may be: where the user says, where the account's list says, and where it was last. */
  async discoverDevice(
    deviceSn: string,
    { binding, manualHint = getManualHint(deviceSn) }: Known = {},
  ): Promise<ConnectionEndpoint> {
    const { lan_ip, local_server_port: localServerPort, cloud_host, cloud_port: cloudPort } = binding ?? {};
    expectIdentity(deviceSn, binding?.identity_key);
    const recent = getRecentLanEndpoint(deviceSn);
    const addresses = [
      manualHint && { ...manualHint, source: "manual" },
      lan_ip && { host: lan_ip, port: localServerPort, source: "binding" },
      recent && { host: recent.ip, port: recent.port, source: "recent" },
    ];
    const bare: ConnectionEndpoint = {
      deviceSn,
      lanIps: [],
      localServerPort,
      cloudHost: readCloudHost(cloud_host),
      cloudPort,
    };
    const known = addresses.reduce<ConnectionEndpoint>(
      (endpoint, address) => (address ? withLanCandidate(endpoint, address) : endpoint),
      bare,
    );
    // Anybody answers there to a number. Only a device that can prove more is believed.
    return identityKeyOf(deviceSn) ? mergeDiscoveredLanEndpoint(known, await discoverLanDevices()) : known;
  }

  /** Whether the device is there and takes the account. Fails when nobody wants to know any more. */
  async probeReachability(
    deviceSn: string,
    {
      bindingOverride: binding,
      manualHint,
    }: { bindingOverride?: DeviceBinding | undefined; manualHint?: ManualHint | undefined },
    isCurrent: () => boolean,
  ): Promise<PresenceVerdict> {
    const verdict = (outcome: PresenceVerdict["outcome"]) => ({ outcome, checkedAt: Date.now() });
    const endpoint = await this.#unlessAborted(this.discoverDevice(deviceSn, { binding, manualHint }));
    const { cloudHost: host, cloudPort: port } = endpoint;
    const addresses = [...resolveLanCandidates(endpoint), ...(host && port ? [{ host, port }] : [])];
    if (!addresses.length) return verdict("inconclusive");
    const isWanted = () => isCurrent() && !this.#life.signal.aborted;
    const probes = addresses.map(async ({ host, port }) => {
      const client = createLocalServerClient(host, deviceSn, port);
      const readiness = await client.probeGatewayReadiness({ timeoutMs: PROBE_MS });
      if (readiness === "unreachable") throw new Error(`${host}:${port} unhealthy`);
      if (readiness === "gateway_only") throw new PresenceAuthUnavailableError(readiness);
      await verifyPresence(client, deviceSn, `presence ${host}:${port}`, PROBE_MS, isWanted);
    });
    const failures = await this.#unlessAborted(
      firstFulfilled(probes).then(
        () => undefined,
        ({ errors }: AggregateError) => errors,
      ),
    );
    if (!failures) return verdict("reachable");
    if (!isWanted()) throw new SessionBoundaryError();
    return verdict(
      failures.some((error) => error instanceof PresenceAuthUnavailableError) ? "inconclusive" : "unreachable",
    );
  }

  #unlessAborted<T>(work: Promise<T>): Promise<T> {
    return unlessCancelled(work, this.#life.signal);
  }
}

/** A list that came without the public address is asked again for it, while the local network is tried. */
async function connectCloud(
  endpoint: ConnectionEndpoint,
  signal: AbortSignal,
  limits: { timeoutMs?: number },
): Promise<ConnectionResult> {
  const isKnown = endpoint.cloudHost && endpoint.cloudPort;
  const found = isKnown ? {} : await resolveDeferredCloudEndpoint(endpoint.deviceSn, signal);
  return CloudStrategy.connect({ ...endpoint, ...found }, limits);
}
