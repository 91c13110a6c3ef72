import { randomUUID } from "node:crypto";
import type { Caller } from "#platform/shell.ts";
import type { WebServiceRequestRecord } from "#shared/bridge/web-service-calls.ts";
import { cloudAddresses, SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { PEER_DIRECTORY_PATH, REGIONS } from "#shared/cloud-protocol.ts";
import { linkSignals } from "../device/link-signals.ts";
import type { RoutedDevice } from "../device/send-device-request.ts";
import type { Devices } from "../device/window-rights.ts";
import type { Tunnels } from "../tunnels/tunnels.ts";
import { type Admission, type ApiPrefix, PREFLIGHT_MS, RouteAdmission } from "./admission.ts";
import { webServiceRouteEligible } from "./eligible-routes.ts";
import {
  normalizeLanTransferOrigin,
  normalizeOperation,
  normalizeOrigin,
  type WebServiceOperation,
} from "./operation.ts";

export type NativeRequest = Omit<WebServiceRequestRecord, "operationId"> & {
  operationId?: string;
  /** An origin that leads to the device. */
  baseUrl: string;
};
/** For how long whoever asks still wants it. */
export type Lifetime = { isCurrent: () => boolean; signal?: AbortSignal | undefined };

export type TransferRoute = { deviceSn: string; origin: string; apiPrefix: ApiPrefix };

/** A request that the host may send by itself, on a way that was checked. */
export type PreparedRequest = {
  kind: "trusted";
  readonly operation: WebServiceOperation;
  readonly origin: string;
  readonly apiPrefix: ApiPrefix;
  readonly url: string;
  signal: AbortSignal;
  /** Throws when the request isn't wanted or allowed any more. */
  assertCurrent: () => void;
  /** Goes on at another address of the same device. */
  move: (origin: string, direct: boolean) => Promise<void>;
  dispose: () => void;
};
/** The asking window isn't trusted with it, or the device offers nothing for it: the caller keeps its older way. */
type Legacy = { kind: "legacy" };

export type NativeTransferLease = Pick<PreparedRequest, "kind" | "url" | "signal" | "assertCurrent" | "dispose"> & {
  route: TransferRoute;
  authToken: string;
  /** Answers where to go on, over whatever way leads there then. */
  fileRoute: { id: string; nextOrigin: () => Promise<string> };
};

export type NativeOptions = {
  admission: RouteAdmission;
  isTrustedSender: (caller: Caller) => boolean;
  getDevice: (sn: string) => RoutedDevice | undefined;
  /** Simulated devices live on loopback addresses. */
  loopbackToo: boolean;
};
type Kind = { fileTransfer: boolean; expectedPrefix?: ApiPrefix | undefined };

/** What waits for its turn holds its way, too. */
const MOST_TRANSFERS = 512;
const ALBUM_ITEMS = /^\/api\/v1\/album\/[1-9]\d*\/items$/;

/** Lets the host's own transfers and requests travel on checked ways to a device. */
export class NativeRequests {
  readonly options: NativeOptions;
  #transfers = 0;

  constructor(options: NativeOptions) {
    this.options = options;
  }

  prepareNativeRequest(caller: Caller, input: NativeRequest, lifetime: Lifetime): Promise<PreparedRequest | Legacy> {
    return this.prepare(caller, input, lifetime, { fileTransfer: false });
  }

  async prepareNativeTransfer(
    caller: Caller,
    input: NativeRequest,
    lifetime: Lifetime,
    expectedRoute?: Pick<TransferRoute, "apiPrefix">,
  ): Promise<NativeTransferLease | Legacy> {
    const pool = this.options.getDevice(input.deviceSn)?.pool;
    const selected = pool?.selected;
    const expectedPrefix = expectedRoute?.apiPrefix;
    const prepared = await this.prepare(caller, input, lifetime, { fileTransfer: true, expectedPrefix });
    if (prepared.kind === "legacy") return prepared;
    const { operation, origin, apiPrefix, url, signal, assertCurrent, move } = prepared;
    // Bytes flow until then, so the loss of their way has to be noticed.
    const letGo = pool?.useLan();
    const dispose = () => {
      letGo?.();
      prepared.dispose();
    };
    const [, authToken] = /^Bearer (\S+)$/i.exec(operation.headers["authorization"] ?? "") ?? [];
    if (!authToken || !pool) {
      dispose();
      throw new Error("native transfer requires device authorization");
    }
    let active = selected?.transferBaseUrl === origin ? selected : undefined;
    const nextOrigin = async () => {
      assertCurrent();
      const route = await pool.waitForRoute({ signal });
      assertCurrent();
      if (route !== active) {
        await move(route.transferBaseUrl, route.kind !== "p2p");
        active = route;
      }
      return route.transferBaseUrl;
    };
    const route = { deviceSn: operation.deviceSn, origin, apiPrefix };
    const fileRoute = { id: randomUUID(), nextOrigin };
    return { kind: "trusted", url, route, authToken, signal, assertCurrent, fileRoute, dispose };
  }

  /** Adds pictures to an album. Allowed for as long as the device is reached the same way. */
  async prepareAlbumMembership(
    caller: Caller,
    input: Omit<NativeRequest, "baseUrl">,
    lifetime: Lifetime,
  ): Promise<PreparedRequest | Legacy> {
    if (input.method !== "POST" || !ALBUM_ITEMS.test(input.path)) throw new Error("invalid album membership route");
    const pool = this.options.getDevice(input.deviceSn)?.pool;
    const route = pool?.selected;
    if (!route) throw new Error("No verified album membership route");
    const isCurrent = () => lifetime.isCurrent() && pool.selected === route;
    const request = { ...input, baseUrl: route.transferBaseUrl };
    return this.prepare(caller, request, { ...lifetime, isCurrent }, { fileTransfer: false });
  }

  async prepare(
    caller: Caller,
    { baseUrl, ...input }: NativeRequest,
    lifetime: Lifetime,
    { fileTransfer, expectedPrefix }: Kind,
  ): Promise<PreparedRequest | Legacy> {
    const { admission, isTrustedSender, getDevice, loopbackToo } = this.options;
    if (!isTrustedSender(caller)) return { kind: "legacy" };
    const operation = normalizeOperation(input, PREFLIGHT_MS, 1024 * 1024);
    const lan = normalizeLanTransferOrigin(baseUrl, loopbackToo);
    const device = operation && getDevice(operation.deviceSn);
    // A device that runs in the cloud, or is relayed there, is reached at an address that the pool has checked.
    const cloud = device?.pool.routeOf("cloud")?.transferBaseUrl === baseUrl ? baseUrl : undefined;
    const first = lan ?? cloud ?? normalizeOrigin(baseUrl);
    if (!operation || !first || !webServiceRouteEligible({ ...operation, authSource: "device-storage" }))
      throw new Error("invalid native request");
    if (!device) throw new Error("TASK_ROUTE_UNAVAILABLE: the device isn't bound");
    if (fileTransfer && this.#transfers >= MOST_TRANSFERS) throw new Error("too many transfers at once");

    const over = new AbortController();
    const { signal, release } = linkSignals([lifetime.signal, device.lifetime.signal, over.signal]);
    const assertCurrent = () => {
      signal.throwIfAborted();
      if (!lifetime.isCurrent()) throw new Error("the request is no longer wanted");
    };
    let at: Admission & { origin: string };
    const admit = async (origin: string, direct: boolean, prefix: ApiPrefix | undefined) => {
      const limits = { deadline: Date.now() + Math.min(operation.timeoutMs, PREFLIGHT_MS), signal, fresh: true };
      const kind = { fileTransfer, direct, expectedPrefix: prefix };
      const admitted = await admission.admitNativeRoute(caller, { ...operation, origin }, limits, kind);
      return admitted && { ...admitted, origin };
    };
    let isDisposed = false;
    const dispose = () => {
      if (isDisposed) return;
      isDisposed = true;
      if (fileTransfer) this.#transfers -= 1;
      over.abort(new Error("the request is over"));
      release();
      at?.releaseTunnel();
    };
    if (fileTransfer) this.#transfers += 1;
    try {
      const admitted = await admit(first, (lan ?? cloud) !== undefined, expectedPrefix);
      if (admitted) at = admitted;
      else {
        dispose();
        return { kind: "legacy" };
      }
      assertCurrent();
    } catch (error) {
      dispose();
      throw error;
    }
    return {
      kind: "trusted",
      operation,
      get origin() {
        return at.origin;
      },
      get apiPrefix() {
        return at.apiPrefix;
      },
      get url() {
        return at.origin + at.apiPrefix + operation.path;
      },
      signal,
      assertCurrent,
      move: async (origin, direct) => {
        const next = await admit(origin, direct, at.apiPrefix);
        if (!next) throw new Error("TASK_ROUTE_UNAVAILABLE: the device can't go on there");
        if (isDisposed) return next.releaseTunnel();
        at.releaseTunnel();
        at = next;
      },
      dispose,
    };
  }
}

/** Over the ways that the host keeps, for the main window alone. */
export function nativeRequests(around: {
  settings: Readonly<Record<string, string | undefined>>;
  devices: Devices;
  tunnels: Tunnels;
}): NativeRequests {
  const { settings, devices, tunnels } = around;
  const clouds = REGIONS.flatMap((region) => cloudAddresses(settings, region) ?? []);
  return new NativeRequests({
    admission: new RouteAdmission({
      tunnels: tunnels.ofPages,
      peerDirectories: clouds.map(({ connectivity }) => connectivity + PEER_DIRECTORY_PATH),
    }),
    isTrustedSender: ({ window, page }) => window.role === "main" && !page.life.ended,
    getDevice: (sn) => devices.get(sn),
    loopbackToo: settings[SIMULATED_HOME_SETTING] === "1",
  });
}
