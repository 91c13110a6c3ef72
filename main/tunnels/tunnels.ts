import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { Log } from "#platform/shell.ts";
import { SIMULATED_HOME_SETTING, TUNNEL_RELAY_SETTING, TUNNEL_SERVER_SETTING } from "#shared/cloud-addresses.ts";
import { FIRMWARE_PORT } from "#shared/firmware-address.ts";
import { probeRoute, verifyRoute } from "../device/check-route.ts";
import type { OpenTunnels } from "../device/device-registry.ts";
import type { PeertunLibrary } from "./library.ts";
import { LibraryHost } from "./library-host.ts";
import { loopbackLibrary } from "./loopback-library.ts";
import { type FoundTunnel, P2pSession } from "./p2p-session.ts";
import { tunnelNode } from "./tunnel-node.ts";

/** The port of a device's API, as the device itself sees it. */
export const DEVICE_API_PORT = 9090;
/** The services of a device that tunnels may lead to. */
export const TUNNELLED_PORTS: ReadonlySet<number> = new Set([DEVICE_API_PORT, FIRMWARE_PORT]);

type Options = {
  settings: Readonly<Record<string, string | undefined>>;
  /** The folder that holds the native library, if there is one. */
  libraryFolder: string;
  packaged: boolean;
  log: Log;
};

/** The tunnel library with the host's own tunnels to the account's devices. */
export class Tunnels {
  readonly library: LibraryHost;
  readonly #sessions = new Map<string, P2pSession>();
  readonly open: OpenTunnels;

  constructor({ settings, libraryFolder, packaged, log }: Options) {
    const server = settings[TUNNEL_SERVER_SETTING] ?? "";
    this.library = new LibraryHost({
      load: () => {
        if (!server) return null;
        return settings[SIMULATED_HOME_SETTING] === "1" ? loopbackLibrary() : nativeLibrary(libraryFolder);
      },
      defaults: { server, relay: settings[TUNNEL_RELAY_SETTING] ?? server },
      allowedPorts: packaged ? TUNNELLED_PORTS : undefined,
      log,
    });
    const node = tunnelNode(this.library, log);

    this.open = ({ sn, peerId, pool }) => {
      if (!this.library.loadAddon()) {
        pool.forget("p2p");
        return () => {};
      }
      const session = new P2pSession({
        node,
        pool,
        peerId,
        remotePort: DEVICE_API_PORT,
        probe: (address, signal) => probeRoute(address, signal, 5000),
        verify: (address, signal) => verifyRoute(address, sn, signal, 10_000),
        onFatal: (cause) => log("warning", `[P2P] the tunnel to ${sn} is given up`, cause),
        log,
      });
      this.#sessions.set(sn, session);
      session.start();
      return () => {
        if (this.#sessions.get(sn) === session) this.#sessions.delete(sn);
        session.stop();
      };
    };
  }

  /** The host's tunnel to this device that begins at the origin and ends at the device's port. */
  sessionTunnelAt(sn: string, origin: string, remotePort: number): FoundTunnel | null {
    return this.#sessions.get(sn)?.tunnelAt(origin, remotePort) ?? null;
  }
}

function nativeLibrary(folder: string): PeertunLibrary | null {
  const file = join(folder, "peertun.node");
  return existsSync(file) ? (createRequire(import.meta.url)(file) as PeertunLibrary) : null;
}
