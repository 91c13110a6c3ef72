import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { Caller, Log } from "#platform/shell.ts";
import { SIMULATED_HOME_SETTING, TUNNEL_RELAY_SETTING, TUNNEL_SERVER_SETTING } from "#shared/cloud-addresses.ts";
import { DEVICE_API_PORT, FIRMWARE_PORT } from "#shared/device-ports.ts";
import { probeRoute, verifyRoute } from "../device/check-route.ts";
import type { OpenTunnels } from "../device/device-registry.ts";
import { CleanupJournals } from "./cleanup-journal.ts";
import { LibraryHost } from "./library-host.ts";
import { LIBRARY_EVENTS, type PeertunLibrary } from "./library.ts";
import { loopbackLibrary } from "./loopback-library.ts";
import { P2pSession } from "./p2p-session.ts";
import { PageTunnels } from "./page-tunnels.ts";
import { type TunnelNode, tunnelNode } from "./tunnel-node.ts";

/** The services of a device that tunnels may lead to. */
export const TUNNELLED_PORTS: ReadonlySet<number> = new Set([DEVICE_API_PORT, FIRMWARE_PORT]);

type Options = {
  settings: Readonly<Record<string, string | undefined>>;
  /** The folder that holds the native library, if there is one. */
  libraryFolder: string;
  packaged: boolean;
  /** Whether a window may use the tunnels to this device. */
  mayUse: (caller: Caller, sn: string) => boolean;
  log: Log;
};

/** The tunnel library, with the tunnels that the host keeps open to the account's devices, and those of the pages. */
export class Tunnels {
  readonly library: LibraryHost;
  readonly node: TunnelNode;
  readonly ofPages: PageTunnels;
  /** What pages have left on devices. */
  readonly leftovers = new CleanupJournals((page) => this.ofPages.settle(page));
  readonly open: OpenTunnels;
  readonly #sessions = new Map<string, P2pSession>();

  constructor({ settings, libraryFolder, packaged, mayUse, log }: Options) {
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
    this.node = node;
    this.ofPages = new PageTunnels({
      deleteTunnel: (port) => node.closeTunnel(port),
      isCleaning: (page) => this.leftovers.has(page),
      sharedTunnelAt: (caller, origin, remotePort) => {
        for (const [sn, session] of this.#sessions) {
          const found = mayUse(caller, sn) && session.tunnelAt(origin, remotePort);
          if (found) return found;
        }
        return null;
      },
    });
    this.library.listen(({ event }) => {
      if (event === LIBRARY_EVENTS.stopped) this.ofPages.forgetAll();
    });

    this.open = ({ sn, identityKey, peerId, pool, isAttended }) => {
      if (!this.library.loadAddon()) {
        pool.forget("p2p");
        return { lookAfter: () => {}, close: () => {} };
      }
      const session = new P2pSession({
        node,
        pool,
        peerId,
        remotePort: DEVICE_API_PORT,
        isAttended,
        probe: (address, signal) => probeRoute(address, signal, { timeoutMs: 3000 }),
        verify: (address, signal) => verifyRoute(address, { sn, identityKey }, signal, { timeoutMs: 10_000 }),
        onFatal: (cause) => log("warning", `[P2P] the tunnel to ${sn} is given up`, cause),
        log,
      });
      this.#sessions.set(sn, session);
      session.start();
      return {
        lookAfter: () => session.lookAfter(),
        close: () => {
          if (this.#sessions.get(sn) === session) this.#sessions.delete(sn);
          session.stop();
        },
      };
    };
  }
}

function nativeLibrary(folder: string): PeertunLibrary | null {
  const file = join(folder, "peertun.node");
  return existsSync(file) ? (createRequire(import.meta.url)(file) as PeertunLibrary) : null;
}
