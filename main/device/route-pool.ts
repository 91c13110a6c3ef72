import { ROUTE_KINDS, type RouteKind } from "#shared/device-route.ts";
import type { DeviceRoute, RouteAddress } from "./device-route.ts";

/** No way to the device came up in time, or none can. */
export class DeviceRouteUnavailableError extends Error {
  constructor() {
    super("No verified device route");
  }
}

/** What the pool knows about one kind of way. A change makes a new record, so an old one tells that it is outdated. */
type RouteState = {
  readonly route: DeviceRoute | undefined;
  /** Fires when the way is given up. */
  readonly lost: AbortController;
};
export type LanState = RouteState | undefined;

type Choice = { excludeLan?: boolean | undefined };
type Waiting = Choice & {
  signal?: AbortSignal | undefined;
  /** By `performance.now()`: a computer that slept or had its clock set mustn't use up the patience. */
  startedAt?: number;
};

type PoolEvents = {
  /** A request needs a way, or doubts the one over the local network. */
  onNeeded?: (() => void) | undefined;
  /** Something begins to flow over the local network; its way has to be looked after until the result is called. */
  onLanUse?: (() => () => void) | undefined;
  /** False while a way has to prove itself before anything is sent over it. */
  isProven?: ((route: DeviceRoute) => boolean) | undefined;
  onSelected?: ((route: DeviceRoute | undefined) => void) | undefined;
};

/** How long a request waits for a way. A device that restarts its services is back by then. */
const PATIENCE_MS = 5000;

/**
 * The verified ways to one device. Whoever brings a way (a search on the network, a tunnel) tells of it here; requests
 * take the best one. A kind stands in the pool for as long as someone works on it, with or without a route.
 */
export class DeviceRoutePool {
  readonly #states = new Map<RouteKind, RouteState>();
  readonly #waiters = new Set<() => void>();
  readonly #events: PoolEvents;
  #selected: DeviceRoute | undefined;

  constructor(events: PoolEvents = {}) {
    this.#events = events;
  }

  /** The best way that stands, also while it has to prove itself. */
  get selected(): DeviceRoute | undefined {
    return this.#selected;
  }

  routeOf(kind: RouteKind): DeviceRoute | undefined {
    return this.#states.get(kind)?.route;
  }

  /** Whether one of the ways that stand leads over this origin. */
  leadsOver(origin: string): boolean {
    return [...this.#states.values()].some(({ route }) =>
      [route?.baseUrl, route?.transferBaseUrl].some((address) => address && new URL(address).origin === origin),
    );
  }

  /** The way for a request now; undefined when it has to wait. */
  selectRoute({ excludeLan = false }: Choice = {}): DeviceRoute | undefined {
    const best = this.#best(excludeLan);
    return best && (this.#events.isProven?.(best) ?? true) ? best : undefined;
  }

  waitForRoute({ excludeLan, signal, startedAt = performance.now() }: Waiting = {}): Promise<DeviceRoute> {
    return new Promise((resolve, reject) => {
      const settle = () => {
        clearTimeout(timer);
        this.#waiters.delete(look);
        signal?.removeEventListener("abort", abort);
      };
      const fail = (reason: unknown) => {
        settle();
        reject(reason);
      };
      const abort = () => fail(signal?.reason);
      const look = () => {
        const route = this.selectRoute({ excludeLan });
        if (route) {
          settle();
          resolve(route);
        } else if (!this.#mayCome(excludeLan)) fail(new DeviceRouteUnavailableError());
      };
      const timer = setTimeout(
        () => fail(new DeviceRouteUnavailableError()),
        startedAt + PATIENCE_MS - performance.now(),
      );
      if (signal?.aborted) return abort();
      signal?.addEventListener("abort", abort, { once: true });
      this.#waiters.add(look);
      look();
      if (this.#waiters.has(look)) this.#events.onNeeded?.();
    });
  }

  getSnapshot(): { lan: LanState; p2pRebuilding: boolean } {
    const p2p = this.#states.get("p2p");
    return { lan: this.#states.get("lan"), p2pRebuilding: p2p !== undefined && !p2p.route };
  }

  /** For a request that leaves over the local network now: fires when that way is given up. */
  lanSendSignal(): AbortSignal | undefined {
    return this.#states.get("lan")?.lost.signal;
  }

  /** Has the way over the local network looked after until the result is called. */
  useLan(): () => void {
    return this.#events.onLanUse?.() ?? (() => {});
  }

  /** A request over the local network got no answer. Whether that way is lost is found out before anyone loses it. */
  reportLanNoResponse(lan: LanState): void {
    if (lan?.route && lan === this.#states.get("lan")) this.#events.onNeeded?.();
  }

  /** A way of this kind leads here, or did until now. */
  update(kind: RouteKind, address: RouteAddress, available = true): void {
    const old = this.#states.get(kind)?.route;
    const same = old?.baseUrl === address.baseUrl && old.transferBaseUrl === address.transferBaseUrl;
    if (available && !same) this.#set(kind, { ...address, kind });
    else if (!available && (same || !old)) this.recordUnavailable(kind);
  }

  /** Someone works on a way of this kind. */
  expect(kind: RouteKind): void {
    if (!this.#states.has(kind)) this.#set(kind, undefined);
  }

  /** There is no way of this kind now, but someone works on one. */
  recordUnavailable(kind: RouteKind): void {
    const state = this.#states.get(kind);
    if (!state || state.route) this.#set(kind, undefined);
  }

  /** Nobody brings ways of this kind any more. */
  forget(kind: RouteKind): void {
    const state = this.#states.get(kind);
    this.#states.delete(kind);
    this.#changed(state);
  }

  /** Nobody has to wait for a tunnel. One that comes up all the same is welcome. */
  endP2pRebuild(): void {
    if (this.getSnapshot().p2pRebuilding) this.forget("p2p");
  }

  /** A way has proven itself, so who waits for it may have it. */
  proven(): void {
    for (const look of this.#waiters) look();
  }

  #best(excludeLan: boolean): DeviceRoute | undefined {
    for (const kind of ROUTE_KINDS) {
      const route = kind === "lan" && excludeLan ? undefined : this.#states.get(kind)?.route;
      if (route) return route;
    }
    return undefined;
  }

  #mayCome(excludeLan = false): boolean {
    return ROUTE_KINDS.some((kind) => this.#states.has(kind) && !(kind === "lan" && excludeLan));
  }

  #set(kind: RouteKind, route: DeviceRoute | undefined): void {
    const old = this.#states.get(kind);
    this.#states.set(kind, { route, lost: new AbortController() });
    this.#changed(old);
  }

  #changed(old: RouteState | undefined): void {
    const selected = this.#best(false);
    const isOther = selected !== this.#selected;
    this.#selected = selected;
    old?.lost.abort(new Error("The way over the local network is lost"));
    this.proven();
    if (isOther) this.#events.onSelected?.(selected);
  }
}
