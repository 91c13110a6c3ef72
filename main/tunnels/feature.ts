import { tunnelLibraryCalls } from "#shared/bridge/device-calls.ts";
import { mayTunnelTo } from "../device/window-rights.ts";
import type { Feature } from "../host.ts";
import type { HostResult } from "./library-host.ts";
import { TUNNELLED_PORTS } from "./tunnels.ts";

const QUIT_MS = 4000;

/** Lets pages open tunnels of their own, and gives back what they have left on devices. */
export const tunnels: Feature = ({ serve, tunnels, devices, quit }) => {
  const { library, node, ofPages, leftovers } = tunnels;
  quit.addStep("leftovers on devices", () => leftovers.end(QUIT_MS));

  serve(tunnelLibraryCalls, {
    getVersion: () => library.loadAddon()?.getVersion?.() ?? "",
    start: (config) => library.startPeertun(config).catch(failed),
    getLoginStatus: () => node.getState().loggedIn,
    isStarted: () => library.started,
    addTunnel: async ({ peerId, remotePort, remoteHost }, { page, window }) => {
      const isService = TUNNELLED_PORTS.has(remotePort) && (!remoteHost || remoteHost === "127.0.0.1");
      if (!isService || !mayTunnelTo(devices, window, peerId))
        return { code: -14, error: "production tunnel target is not allowed" };
      if (!library.started) return { code: -6, error: "SDK not started" };
      try {
        const localPort = await node.openTunnel(peerId, remotePort);
        ofPages.rememberTunnelOwner(page, localPort, peerId, "127.0.0.1", remotePort);
        return { code: 0, localPort };
      } catch (error) {
        return failed(error);
      }
    },
    removeTunnel: (localPort, { page }) =>
      ofPages.remove(page, localPort) ? { code: 0 } : { code: -2, error: "no tunnel of this page" },
    getPeerInfo: async (peerId) => ({ online: await node.isPeerOnline(peerId) }),
  });
};

const failed = (error: unknown): HostResult => ({ code: -1, error: error instanceof Error ? error.message : "" });
