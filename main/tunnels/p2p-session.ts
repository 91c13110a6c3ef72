import type { Log } from "#platform/shell.ts";
import { FIRMWARE_PORT, FIRMWARE_PREFIX } from "#shared/device-ports.ts";
import { RouteVerificationFatalError } from "../device/check-route.ts";
import type { RouteAddress } from "../device/device-route.ts";
import type { DeviceRoutePool } from "../device/route-pool.ts";
import { ProbeSchedule } from "./probe-schedule.ts";
import { TunnelLeases } from "./tunnel-leases.ts";
import type { TunnelNode } from "./tunnel-node.ts";

type Options = {
  node: TunnelNode;
  pool: DeviceRoutePool;
  peerId: string;
  /** Of the device's API. */
  remotePort: number;
  /** Whether somebody is at a window that works with the device. */
  isAttended: () => boolean;
  /** Whether the device answers at this address. */
  probe: (address: string, signal: AbortSignal) => Promise<boolean>;
  /** Resolves when the expected device is there; `RouteVerificationFatalError` names another one. */
  verify: (address: string, signal: AbortSignal) => Promise<void>;
  onFatal: (cause: Error) => void;
  log: Log;
};

type Pair = {
  readonly epoch: number;
  readonly mainPort: number;
  readonly transferPort: number;
  readonly address: RouteAddress;
  verified: boolean;
  peerOffline: boolean;
};
type FirmwareTunnel = { readonly epoch: number; localPort?: number; baseUrl: Promise<string> };

/** A tunnel that somebody may hold on to. */
export type FoundTunnel = { peerId: string; acquire: () => () => void };

const SECOND = 1000;
const CHECK_MS = 5 * SECOND;
/** While somebody reaches the device by tunnel or not at all, and while the tunnel only stands by. */
const PROBE_MS = { used: 5 * SECOND, idle: 30 * SECOND };

const originAt = (port: number) => `http://127.0.0.1:${port}`;

/**
 * Keeps two tunnels to one device open, one for its API and one for transfers, and tells the device's pool whether they
 * lead there. So a way stands ready when the local network ends.
 */
export class P2pSession {
  state: "idle" | "running" | "stopped" = "idle";

  readonly #options: Options;
  readonly #leases: TunnelLeases;
  readonly #probes = new ProbeSchedule(PROBE_MS.idle, (signal) => this.probeMain(signal));
  #tunnels: Pair | undefined;
  #ota: FirmwareTunnel | undefined;
  #syncing: Promise<void> | undefined;
  #syncAgain = false;
  #ends: (() => void)[] = [];

  constructor(options: Options) {
    this.#options = options;
    this.#leases = new TunnelLeases(
      () => options.node.getState().epoch,
      (port) => options.node.closeTunnel(port),
    );
  }

  start(): void {
    if (this.state !== "idle") throw new Error("P2P session can only be started once");
    this.state = "running";
    const { node } = this.#options;
    const timer = setInterval(() => void this.#check(), CHECK_MS).unref();
    this.#ends = [
      node.subscribe(() => void this.#onLibraryChanged()),
      node.onTunnelDeleted((port) => this.#onTunnelDeleted(port)),
      node.onPeerEvent((peerId, event) => this.#onPeerEvent(peerId, event)),
      () => clearInterval(timer),
    ];
    void this.#follow();
    this.#probes.resume();
  }

  /** The library itself goes on. */
  stop(): void {
    if (this.state === "stopped") return;
    this.state = "stopped";
    this.#leases.end();
    this.#probes.pause();
    this.#probes.invalidate();
    for (const end of this.#ends) end();
    const ports = this.#openPorts();
    this.#tunnels = undefined;
    this.#ota = undefined;
    this.#options.pool.forget("p2p");
    for (const port of ports) this.#options.node.closeTunnel(port);
  }

  /** The session's tunnel that begins at this origin and ends at this port of the device. */
  tunnelAt(origin: string, remotePort: number): FoundTunnel | null {
    const pair = this.#tunnels;
    if (!pair || pair.peerOffline) return null;
    const candidates =
      remotePort === this.#options.remotePort
        ? [pair.mainPort, pair.transferPort]
        : [remotePort === FIRMWARE_PORT ? this.#ota?.localPort : undefined];
    const port = candidates.find((port) => port !== undefined && originAt(port) === origin);
    if (port === undefined) return null;
    return { peerId: this.#options.peerId, acquire: () => this.acquirePort(port) };
  }

  acquirePort(port: number): () => void {
    return this.#leases.acquirePort(port);
  }

  /** Requests go through the tunnel from now on, one got no answer there, or one waits for any way. */
  lookAfter(): void {
    this.#probes.setIntervalMs(PROBE_MS.used);
    void this.#probes.runNow();
  }

  /** Brings tunnels and pool in step with the library. A call during a pass asks for one more. */
  sync(): Promise<void> {
    this.#syncAgain = true;
    this.#syncing ??= (async () => {
      while (this.#syncAgain && this.#runs) {
        this.#syncAgain = false;
        await this.#syncOnce();
      }
    })().finally(() => (this.#syncing = undefined));
    return this.#syncing;
  }

  /** A silent tunnel counts as lost only when the library says, too, that the device is away. */
  async probeMain(signal: AbortSignal): Promise<void> {
    const pair = this.#tunnels;
    if (!pair) return;
    const { node, peerId, probe } = this.#options;
    const stands = () => !signal.aborted && this.#tunnels === pair;
    if (!pair.peerOffline) {
      const answers = await probe(pair.address.baseUrl, signal);
      if (answers || !stands() || (await node.isPeerOnline(peerId)) || !stands()) return;
      this.#markOffline(pair);
    } else if ((await node.isPeerOnline(peerId)) && (await probe(pair.address.baseUrl, signal)) && stands()) {
      pair.peerOffline = false;
      await this.sync();
    }
  }

  /** Where the device's firmware service answers. */
  otaBaseUrl(): Promise<string> {
    const { epoch } = this.#options.node.getState();
    if (this.#ota?.epoch === epoch) return this.#ota.baseUrl;
    const open = async () => {
      try {
        tunnel.localPort = await this.#openTunnel(FIRMWARE_PORT, epoch);
        return originAt(tunnel.localPort) + FIRMWARE_PREFIX;
      } catch (error) {
        if (this.#ota === tunnel) this.#ota = undefined;
        throw error;
      }
    };
    const tunnel: FirmwareTunnel = { epoch, baseUrl: Promise.resolve("") };
    this.#ota = tunnel;
    tunnel.baseUrl = open();
    return tunnel.baseUrl;
  }

  get #runs(): boolean {
    return this.state === "running";
  }

  async #follow(): Promise<void> {
    const { node } = this.#options;
    if (!node.getState().started) await node.start();
    await this.sync();
  }

  async #onLibraryChanged(): Promise<void> {
    await this.#follow();
    // The computer itself may have been away, and the device there all the time.
    if (this.#tunnels?.peerOffline) await this.#meetPeer();
  }

  async #check(): Promise<void> {
    await this.#follow();
    if (!this.#runs) return;
    const { pool } = this.#options;
    const { kind = "p2p" } = pool.selected ?? {};
    this.#probes.setIntervalMs(kind === "p2p" && this.#options.isAttended() ? PROBE_MS.used : PROBE_MS.idle);
    // Whoever waits for a way shouldn't wait for a tunnel that isn't in sight.
    pool.endP2pRebuild();
  }

  async #syncOnce(): Promise<void> {
    const { node, pool, log } = this.#options;
    const { started, loggedIn, epoch } = node.getState();
    if (this.#ota && this.#ota.epoch !== epoch) this.#ota = undefined;
    if (this.#tunnels && this.#tunnels.epoch !== epoch) this.#drop(this.#tunnels);
    if (!started || !loggedIn) {
      if (this.#tunnels?.verified) pool.update("p2p", this.#tunnels.address, false);
      return;
    }
    try {
      this.#tunnels ??= await this.#buildTunnels(epoch);
    } catch (error) {
      if (this.#runs) log("warning", "[P2P] tunnels could not be built", error);
      return;
    }
    const pair = this.#tunnels;
    if (!pair.verified) await this.#verify(pair);
    if (this.#runs && this.#tunnels === pair && pair.verified && !pair.peerOffline && node.getState().loggedIn)
      pool.update("p2p", pair.address);
  }

  /** Both or none, so that the next pass begins anew. */
  async #buildTunnels(epoch: number): Promise<Pair> {
    const { node, remotePort } = this.#options;
    const ports: number[] = [];
    const deleted = new Set<number>();
    const unhear = node.onTunnelDeleted((port) => deleted.add(port));
    try {
      const mainPort = await this.#openTunnel(remotePort, epoch);
      ports.push(mainPort);
      const transferPort = await this.#openTunnel(remotePort, epoch);
      ports.push(transferPort);
      if (ports.some((port) => deleted.has(port)))
        throw new Error("A tunnel was lost while its partner was being built");
      const baseUrl = originAt(mainPort);
      const transferBaseUrl = originAt(transferPort);
      const address = { baseUrl, transferBaseUrl, resolveOtaBaseUrl: () => this.otaBaseUrl() };
      return { epoch, mainPort, transferPort, address, verified: false, peerOffline: false };
    } catch (error) {
      const isCurrent = node.getState().epoch === epoch;
      for (const port of ports) if (isCurrent && !deleted.has(port)) this.#leases.retire(port);
      throw error;
    } finally {
      unhear();
    }
  }

  async #openTunnel(remotePort: number, epoch: number): Promise<number> {
    const { node, peerId } = this.#options;
    if (!this.#runs || node.getState().epoch !== epoch) throw new Error("Device tunnel is no longer current");
    const port = await node.openTunnel(peerId, remotePort);
    if (node.getState().epoch !== epoch) throw new Error("SDK restarted");
    if (this.#runs) return port;
    node.closeTunnel(port);
    throw new Error("P2P session ended while the tunnel was being built");
  }

  async #verify(pair: Pair): Promise<void> {
    const { signal } = this.#probes;
    const stands = () => !signal.aborted && this.#tunnels === pair;
    try {
      await this.#options.verify(pair.address.baseUrl, signal);
      if (stands()) pair.verified = true;
    } catch (error) {
      if (!(error instanceof RouteVerificationFatalError)) return this.#giveUpHope(stands);
      if (!stands()) return;
      this.stop();
      this.#options.onFatal(error.cause);
    }
  }

  /** Nobody has to wait for a device that isn't there. */
  async #giveUpHope(stands: () => boolean): Promise<void> {
    const { node, peerId, pool } = this.#options;
    if (!pool.getSnapshot().p2pRebuilding) return;
    if (!(await node.isPeerOnline(peerId)) && stands()) pool.endP2pRebuild();
  }

  #markOffline(pair: Pair): void {
    this.#probes.invalidate();
    pair.peerOffline = true;
    // One that was never offered isn't missed, and nobody has to wait for it.
    if (pair.verified) this.#options.pool.update("p2p", pair.address, false);
  }

  /** The device may be there again. A round that began before can't tell. */
  async #meetPeer(): Promise<void> {
    if (this.#tunnels?.peerOffline) this.#probes.invalidate();
    await this.#probes.runNow();
    await this.sync();
  }

  #onPeerEvent(peerId: string, event: "up" | "down"): void {
    if (peerId !== this.#options.peerId || !this.#runs) return;
    if (event === "up") void this.#meetPeer();
    else if (this.#tunnels) this.#markOffline(this.#tunnels);
    else this.#options.pool.recordUnavailable("p2p");
  }

  #onTunnelDeleted(port: number): void {
    this.#leases.forget(port);
    const pair = this.#tunnels;
    if (pair && (port === pair.mainPort || port === pair.transferPort)) {
      this.#drop(pair);
      this.#leases.retire(port === pair.mainPort ? pair.transferPort : pair.mainPort);
      void this.sync();
    } else if (this.#ota?.localPort === port) this.#ota = undefined;
  }

  #drop(pair: Pair): void {
    this.#probes.invalidate();
    this.#tunnels = undefined;
    this.#options.pool.update("p2p", pair.address, false);
  }

  #openPorts(): number[] {
    const { epoch } = this.#options.node.getState();
    const pair = this.#tunnels?.epoch === epoch ? [this.#tunnels.mainPort, this.#tunnels.transferPort] : [];
    const ota = this.#ota?.epoch === epoch ? [this.#ota.localPort] : [];
    return [...pair, ...ota].filter((port) => port !== undefined);
  }
}
