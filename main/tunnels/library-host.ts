import { Listeners } from "#shared/listeners.ts";
import type { Log } from "#platform/shell.ts";
import { finite, record } from "#shared/readers.ts";
import { InTurn } from "#shared/in-turn.ts";
import { resolveEndpoint, withTimeout } from "./endpoints.ts";
import {
  LIBRARY_EVENTS,
  type LibraryConfiguration,
  type LibrarySystem,
  loopback,
  type PeertunLibrary,
} from "./library.ts";

/** 0 for success, a negative code of the host, or the library's own. */
export type HostResult = { code: number; error?: string };
export type PeertunConfig = { nodeId: string; server?: string | undefined; relay?: string | undefined };
export type LibraryEvent = { event: number; parameter: unknown };

type Options = {
  /** Null when there is no library here. */
  load: () => PeertunLibrary | null;
  /** Where the library signs in when a start names nothing else. */
  defaults: LibraryConfiguration;
  /** In an installed application tunnels lead only to these ports of a device. */
  allowedPorts: ReadonlySet<number> | undefined;
  log: Log;
};

const DRAIN_MS = 10_000;
const PEER_INFO_MS = 3000;
const NOT_ONLINE = new Set([0, 65_535]);

const peerInfo = record({ code: finite, type: finite });

/** The one copy of the tunnel library in this process. Its tunnels and answers belong to the run that they came from. */
export class LibraryHost {
  /** Counts the library's starts and ends. */
  sdkEpoch = 0;
  started = false;

  readonly #options: Options;
  readonly #listeners = new Listeners<[event: LibraryEvent]>();
  readonly #lifecycle = new InTurn();
  readonly #calls = new Set<Promise<unknown>>();
  #addon: PeertunLibrary | null | undefined;
  #loadError: string | undefined;
  #activeConfigKey: string | undefined;
  #nativeStopRequired = false;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Tries once; null when there is no library, or none that works. */
  loadAddon(): PeertunLibrary | null {
    if (this.#addon !== undefined) return this.#addon;
    try {
      const library = this.#options.load();
      this.#addon = library && this.#counted(library);
    } catch (error) {
      this.#addon = null;
      this.#loadError = error instanceof Error ? error.message : String(error);
      this.#options.log("error", "[peertun] failed to load native addon:", error);
    }
    return this.#addon;
  }

  /** Hears every event of the present run. */
  listen(listener: (event: LibraryEvent) => void): () => void {
    return this.#listeners.add(listener);
  }

  async startPeertun({ nodeId, server, relay }: PeertunConfig): Promise<HostResult> {
    const native = this.loadAddon();
    if (!native) return this.#notLoaded();
    if (!nodeId) return { code: -2, error: "nodeId required" };
    const { defaults } = this.#options;
    const endpoints = [server || defaults.server, relay || defaults.relay] as const;
    const key = JSON.stringify([nodeId, ...endpoints]);
    return this.#lifecycle.run("", async () => {
      if (this.started) {
        if (key === this.#activeConfigKey) return { code: 0 };
        return { code: -7, error: "Peertun SDK is already started with a different configuration" };
      }
      if (this.#nativeStopRequired) await this.finishNativeStop(native);
      const [server, relay] = await Promise.all(endpoints.map(resolveEndpoint));
      const configured = native.setCfgParam(JSON.stringify({ server, relay }));
      if (configured !== 0) return { code: configured, error: `setCfgParam failed: ${configured}` };

      const epoch = (this.sdkEpoch += 1);
      const system: LibrarySystem = { nodeId, platform: process.platform };
      const code = native.start("", JSON.stringify(system), (event, parameter) => {
        if (this.started && this.sdkEpoch === epoch) this.#heard({ event, parameter });
      });
      if (code !== 0) return { code, error: `ptTunnelStart failed: ${code}` };
      this.started = true;
      this.#activeConfigKey = key;
      return { code: 0 };
    });
  }

  /** Stops the library once nothing asks it any more. */
  async finishNativeStop(native: PeertunLibrary): Promise<void> {
    const drained = (async () => {
      while (this.#calls.size) await Promise.allSettled(this.#calls);
    })();
    await withTimeout(drained, DRAIN_MS, "").catch(() => {
      throw new Error("Peertun native operation is still busy. Retry or restart the desktop app.");
    });
    native.stop();
    this.#nativeStopRequired = false;
  }

  async isPeertunPeerOnline(peerId: string): Promise<boolean> {
    const native = this.loadAddon();
    if (!this.started || !native) return false;
    const epoch = this.sdkEpoch;
    const answer = await withTimeout(native.getPeerInfo(peerId), PEER_INFO_MS, "getPeerInfo").catch(() => undefined);
    const info = peerInfo(answer);
    return info?.code === 0 && !NOT_ONLINE.has(info.type) && this.sdkEpoch === epoch;
  }

  /** A tunnel for the host's own traffic. Whoever opens it deletes it after use. */
  async addMainProcessTunnel(peerId: string, remotePort: number, localPort: number): Promise<unknown> {
    const { allowedPorts } = this.#options;
    if (allowedPorts && !allowedPorts.has(remotePort))
      return { code: -14, error: "production tunnel target is not allowed" };
    const native = this.loadAddon();
    if (!native) return this.#notLoaded();
    if (!this.started) return { code: -6, error: "SDK not started" };
    if (!peerId || !localPort || !remotePort) return { code: -2, error: "peerId/localPort/remotePort required" };
    return native.connectAdd(peerId, 0, 0, loopback(remotePort), loopback(localPort));
  }

  /** Never fails: a tunnel that can't be deleted is gone, or goes with the library. */
  async deleteTunnel(localPort: number): Promise<void> {
    try {
      await this.loadAddon()?.connectLocalDelete(loopback(localPort));
    } catch (error) {
      this.#options.log("warning", `[peertun] tunnel ${localPort} couldn't be deleted`, error);
    }
  }

  #notLoaded(): HostResult {
    return { code: -1, error: this.#loadError ?? "addon not loaded" };
  }

  #heard(heard: LibraryEvent): void {
    if (heard.event === LIBRARY_EVENTS.stopped) {
      this.#nativeStopRequired = true;
      this.started = false;
      this.sdkEpoch += 1;
      this.#activeConfigKey = undefined;
    }
    this.#listeners.tell(heard);
  }

  #counted(library: PeertunLibrary): PeertunLibrary {
    const counted = async (call: Promise<unknown>): Promise<unknown> => {
      this.#calls.add(call);
      return call.finally(() => this.#calls.delete(call));
    };
    return {
      setCfgParam: (text) => library.setCfgParam(text),
      start: (...given) => library.start(...given),
      stop: () => library.stop(),
      connectAdd: async (...given) => counted(library.connectAdd(...given)),
      connectLocalDelete: async (local) => counted(library.connectLocalDelete(local)),
      getPeerInfo: async (peerId) => counted(library.getPeerInfo(peerId)),
      getVersion: () => library.getVersion?.() ?? "",
    };
  }
}
