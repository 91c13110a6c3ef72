import type { Caller } from "#platform/shell.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import {
  announcedWebService,
  isNegotiatedDeviceWebServiceCapability,
  replacementContractEligible,
} from "#shared/device-contracts.ts";
import { snMatches } from "#shared/device-serial.ts";
import { anything, constant, either, filledText, isRecord, mapped, readJson, record } from "#shared/readers.ts";
import { sendLocalHttp } from "../device/local-http.ts";
import type { PageTunnels } from "../tunnels/page-tunnels.ts";
import type { WebServiceOperation } from "./operation.ts";

export type ApiPrefix = "" | "/bridge";

/** Where a request may go now. */
export type Admission = {
  apiPrefix: ApiPrefix;
  /** The device says itself whether it refused a token before anything ran. */
  capabilityAuthRejection: boolean;
  /** Lets go of the tunnel that the request needs. */
  releaseTunnel: () => void;
};

export type Asking = Pick<WebServiceOperation, "deviceSn" | "requiredContract"> & {
  /** The origin that leads to the device. */
  origin: string;
};

type Limits = {
  /** Milliseconds since 1970. */
  deadline: number;
  signal?: AbortSignal | undefined;
  /** Believes nothing that was heard earlier. */
  fresh?: boolean | undefined;
};
type Kind = {
  fileTransfer?: boolean;
  /** Over the local network. */ direct: boolean;
  expectedPrefix?: ApiPrefix | undefined;
};
type Options = {
  tunnels: Pick<PageTunnels, "ownedLoopbackTunnelPeerId" | "acquireOwnedLoopbackTunnelLease">;
  /** Every cloud's directory of peers. The device is known to the one in which it is bound. */
  peerDirectories: readonly string[];
};
type Probe = {
  url: string;
  /** Posted as JSON. */
  body?: string;
  /** Devices may lack it; that reads as an empty answer. */
  optional?: boolean;
};

export const PREFLIGHT_MS = 5000;
const INFO_PATH = "/api/v1/device/info";
const MOST_BYTES = 64 * 1024;
/** What an address says of itself is asked again after this, beside the requests that go on. */
const KNOWN_MS = 60_000;

const named = record({ device_sn: anything });
/** Some devices say it without an envelope. */
const info = either(
  mapped(record({ data: named }), ({ data }) => data),
  named,
);
const directoryEntry = record({ code: constant(200), data: filledText(512) });

/** Checks for each request that the way still leads to its device, and how the device wants to be asked there. */
export class RouteAdmission {
  readonly #options: Options;
  readonly #known = new BoundedMap<string, { at: number; answer: string }>(64);

  constructor(options: Options) {
    this.#options = options;
  }

  /** Nothing when only the established way is open. File transfers fail and say why. */
  async admitNativeRoute(
    caller: Caller,
    asking: Asking,
    limits: Limits,
    { fileTransfer = false, direct, expectedPrefix }: Kind,
  ): Promise<Admission | undefined> {
    if (direct) return this.preflightDirectTransfer(asking, limits, expectedPrefix);
    if (!fileTransfer || expectedPrefix !== "") {
      const admitted = await this.preflight(caller, asking, limits);
      if (admitted || !fileTransfer || expectedPrefix === "/bridge") return admitted;
    }
    return this.preflightLegacyTransfer(caller, asking, limits);
  }

  /** Whether a request can be admitted, or refused, without waiting for anybody. */
  isKnown({ origin, deviceSn }: Asking, direct: boolean): boolean {
    const isHeard = (probe: Probe) => this.#known.has(keyOf(probe));
    const body = JSON.stringify({ sn: deviceSn });
    return (
      isHeard({ url: capabilityAt(origin) }) &&
      isHeard({ url: `${origin}${INFO_PATH}` }) &&
      (direct || this.#options.peerDirectories.every((url) => isHeard({ url, body })))
    );
  }

  /** Whether a device with a web service has lost it since. Then it knows none of the addresses there. */
  async hasEnded({ apiPrefix }: Admission, origin: string, status: number, signal?: AbortSignal): Promise<boolean> {
    if (apiPrefix === "" || status !== 404) return false;
    const limits = { deadline: Date.now() + PREFLIGHT_MS, signal, fresh: true };
    return this.#capability(origin, limits).then(
      (capability) => !isOffered(capability, undefined),
      () => false,
    );
  }

  /** Through a tunnel to the device's web service. */
  async preflight(caller: Caller, asking: Asking, limits: Limits): Promise<Admission | undefined> {
    const { origin, deviceSn, requiredContract } = asking;
    const { tunnels } = this.#options;
    const peerId = tunnels.ownedLoopbackTunnelPeerId(caller, origin);
    const releaseTunnel = peerId && tunnels.acquireOwnedLoopbackTunnelLease(caller, origin, peerId);
    if (!releaseTunnel) return undefined;
    const over = new AbortController();
    const signal = limits.signal ? AbortSignal.any([limits.signal, over.signal]) : over.signal;
    try {
      const [, , capability] = await Promise.all([
        this.#requirePeer(deviceSn, peerId, { ...limits, signal }),
        this.#requireDevice(origin, deviceSn, { ...limits, signal }),
        this.#capability(origin, { ...limits, signal }).then((found) => {
          if (!isOffered(found, requiredContract)) throw new Error("no web service");
          return found;
        }),
      ]);
      if (!limits.signal?.aborted && Date.now() < limits.deadline) return admission(capability, releaseTunnel);
    } catch {
      // Why it isn't offered is nobody's business but the device's.
    } finally {
      over.abort();
    }
    releaseTunnel();
    return undefined;
  }

  /** Through a tunnel to the device's plain API. */
  async preflightLegacyTransfer(caller: Caller, { origin, deviceSn }: Asking, limits: Limits): Promise<Admission> {
    requireTime(limits);
    const { tunnels } = this.#options;
    const peerId = tunnels.ownedLoopbackTunnelPeerId(caller, origin);
    if (!peerId) throw new Error("TASK_ROUTE_UNAVAILABLE: transfer requires an owned device tunnel");
    const releaseTunnel = tunnels.acquireOwnedLoopbackTunnelLease(caller, origin, peerId);
    if (!releaseTunnel) throw new Error("TASK_ROUTE_UNAVAILABLE: device tunnel is no longer current");
    try {
      await Promise.all([this.#requirePeer(deviceSn, peerId, limits), this.#requireDevice(origin, deviceSn, limits)]);
      requireTime(limits);
      return { apiPrefix: "", capabilityAuthRejection: false, releaseTunnel };
    } catch (error) {
      releaseTunnel();
      throw error instanceof Mismatch
        ? new Error("TASK_ROUTE_MISMATCH: tunnel peer or device identity changed")
        : error;
    }
  }

  /** Over the local network. */
  async preflightDirectTransfer(
    { origin, deviceSn, requiredContract }: Asking,
    limits: Limits,
    expectedPrefix?: ApiPrefix,
  ): Promise<Admission> {
    requireTime(limits);
    await this.#requireDevice(origin, deviceSn, limits).catch((error: unknown) => {
      throw error instanceof Mismatch
        ? new Error("TASK_ROUTE_MISMATCH: LAN endpoint reports a different device")
        : error;
    });
    if (expectedPrefix !== "") {
      const capability = await this.#capability(origin, limits).catch(() => requireTime(limits));
      if (isOffered(capability, requiredContract)) return admission(capability, () => {});
      if (expectedPrefix) throw new Error("TASK_ROUTE_UNAVAILABLE: LAN bridge capability is unavailable");
    }
    return { apiPrefix: "", capabilityAuthRejection: false, releaseTunnel: () => {} };
  }

  async #requireDevice(origin: string, deviceSn: string, limits: Limits): Promise<void> {
    const body = await this.#ask({ url: `${origin}${INFO_PATH}` }, limits);
    if (!snMatches(readJson(body, info)?.device_sn, deviceSn)) throw new Mismatch();
  }

  /** Undefined when the device has no such gateway. */
  async #capability(origin: string, limits: Limits): Promise<unknown> {
    return readJson(await this.#ask({ url: capabilityAt(origin), optional: true }, limits), announcedWebService);
  }

  async #requirePeer(deviceSn: string, peerId: string, limits: Limits): Promise<void> {
    const asked = this.#options.peerDirectories.map((url) => this.lookupPeerId(url, deviceSn, limits));
    const answers = await Promise.allSettled(asked);
    const named = answers.flatMap((answer) => (answer.status === "fulfilled" ? [answer.value] : []));
    if (named.includes(peerId)) return;
    throw named.length ? new Mismatch() : new Error("peer unavailable");
  }

  async lookupPeerId(url: string, deviceSn: string, limits: Limits): Promise<string> {
    const body = await this.#ask({ url, body: JSON.stringify({ sn: deviceSn }) }, limits);
    const found = readJson(body, directoryEntry)?.data;
    if (!found) throw new Error("peer unavailable");
    return found;
  }

  /** The last answer counts while a newer one is on its way. */
  async #ask(probe: Probe, limits: Limits): Promise<string> {
    const key = keyOf(probe);
    const askAnew = async (within: Limits) => {
      const answer = await preflightJson(probe, within);
      this.#known.set(key, { at: Date.now(), answer });
      return answer;
    };
    const known = limits.fresh ? undefined : this.#known.get(key);
    if (!known) return askAnew(limits);
    // A clock that was set back would make it fresh for hours.
    if (Math.abs(Date.now() - known.at) > KNOWN_MS) {
      known.at = Date.now();
      askAnew({ deadline: Date.now() + PREFLIGHT_MS }).catch(() => this.#known.delete(key));
    }
    return known.answer;
  }
}

class Mismatch extends Error {}

const keyOf = ({ url, body = "" }: Probe) => `${url} ${body}`;
const capabilityAt = (origin: string) => `${origin}/gateway/v1/capabilities`;

const isOffered = (capability: unknown, contract: Asking["requiredContract"]): boolean =>
  isNegotiatedDeviceWebServiceCapability(capability) &&
  (contract === undefined || replacementContractEligible(capability, contract));

const admission = (capability: unknown, releaseTunnel: () => void): Admission => ({
  apiPrefix: "/bridge",
  capabilityAuthRejection: isRecord(capability) && capability["auth_mode"] === "gateway",
  releaseTunnel,
});

function requireTime({ deadline, signal }: Limits): void {
  signal?.throwIfAborted();
  if (Date.now() >= deadline) throw new Error("device transfer admission timed out");
}

/** The body of a short answer. Redirects aren't followed. */
export async function preflightJson({ url, body, optional }: Probe, { deadline, signal }: Limits): Promise<string> {
  const timeoutMs = Math.min(PREFLIGHT_MS, deadline - Date.now());
  if (timeoutMs <= 0) throw new Error("web-service preflight timed out");
  const posted = body !== undefined && { body, headers: { "content-type": "application/json" } };
  const ask = { url, method: posted ? "POST" : "GET", headers: {}, ...posted, timeoutMs, maxBytes: MOST_BYTES };
  const result = await sendLocalHttp(ask, signal);
  signal?.throwIfAborted();
  if (!result.ok) throw new Error(result.error);
  if (result.status === 404 && optional) return "";
  if (result.status !== 200) throw new Error(`HTTP ${result.status}`);
  return result.body;
}
