import { get } from "node:http";
import { connect, createServer, type Server, type Socket } from "node:net";
import { createInterface } from "node:readline";
import { FIRMWARE_PORT } from "#shared/device-ports.ts";
import { filledText, readJson, record } from "#shared/readers.ts";
import { type PeerNews, peerNews, type PeerPorts, SIMULATED_PEERS_PATH } from "#shared/simulated-peers.ts";
import { LIBRARY_EVENTS, type PeertunLibrary } from "./library.ts";

/** The wait doubles each time, up to the longest. */
const SIGN_IN_AGAIN_MS = { first: 500, longest: 60_000 };

/** Each piece goes on as it came, at once. */
const PIPE = { allowHalfOpen: true, noDelay: true };

type Tunnel = { peerId: string; remote: string; server: Server; sockets: Set<Socket> };

const configuration = record({ server: filledText() });

/**
 * In place of the outside library when a simulated home plays the devices: it forwards real connections, on this computer
 * only, to the peers that the home names.
 */
export function loopbackLibrary(): PeertunLibrary {
  const peers = new Map<string, PeerPorts>();
  const tunnels = new Map<string, Tunnel>();
  let server = "";
  let run: { tell: (event: number, parameter?: string) => void; end: AbortController } | undefined;

  const cut = (peerId: string) => {
    for (const tunnel of tunnels.values())
      if (tunnel.peerId === peerId) for (const one of tunnel.sockets) one.destroy();
  };
  const close = (local: string) => {
    const tunnel = tunnels.get(local);
    tunnels.delete(local);
    tunnel?.server.close();
    for (const socket of tunnel?.sockets ?? []) socket.destroy();
  };
  const stop = () => {
    run?.end.abort();
    run = undefined;
    peers.clear();
    for (const local of tunnels.keys()) close(local);
  };

  const hear = (news: PeerNews) => {
    if ("up" in news) {
      peers.set(news.up, news.ports);
      run?.tell(LIBRARY_EVENTS.peerUp, news.up);
    } else if ("down" in news) {
      if (!peers.delete(news.down)) return;
      cut(news.down);
      run?.tell(LIBRARY_EVENTS.peerDown, news.down);
    } else if ("cut" in news) {
      for (const [local, { peerId }] of tunnels) {
        if (peerId !== news.cut) continue;
        close(local);
        run?.tell(LIBRARY_EVENTS.tunnelDeleted, local);
      }
    } else run?.tell(LIBRARY_EVENTS.stopped);
  };

  /** Stays signed in for as long as the home keeps telling. */
  const signIn = (own: NonNullable<typeof run>, wait = SIGN_IN_AGAIN_MS.first) => {
    const { signal } = own.end;
    let isIn = false;
    const over = () => {
      if (signal.aborted) return;
      if (isIn) own.tell(LIBRARY_EVENTS.signedOut);
      const next = isIn ? SIGN_IN_AGAIN_MS.first : Math.min(2 * wait, SIGN_IN_AGAIN_MS.longest);
      const timer = setTimeout(() => signIn(own, next), wait).unref();
      signal.addEventListener("abort", () => clearTimeout(timer), { once: true });
    };
    const asked = get(`http://${server}${SIMULATED_PEERS_PATH}`, { signal, agent: false }, (response) => {
      isIn = true;
      own.tell(LIBRARY_EVENTS.signedIn);
      response.on("error", () => {});
      response.once("close", over);
      const lines = createInterface({ input: response });
      lines.on("error", () => {});
      lines.on("line", (line) => {
        const news = readJson(line, peerNews);
        if (news && !signal.aborted) hear(news);
      });
    });
    asked.on("error", () => {
      if (!isIn) over();
    });
    asked.on("socket", (socket) => socket.unref());
  };

  return {
    setCfgParam: (text) => {
      server = readJson(text, configuration)?.server ?? "";
      return server ? 0 : 1;
    },
    start: (_, _system, onEvent) => {
      const end = new AbortController();
      run = { tell: (event, parameter) => onEvent(event, parameter), end };
      signIn(run);
      return 0;
    },
    stop,
    connectAdd: async (peerId, _, _second, remote, local) => {
      const tunnel: Tunnel = { peerId, remote, server: createServer(PIPE), sockets: new Set() };
      tunnel.server.on("connection", (near) => {
        const ports = peers.get(peerId);
        if (!ports) return near.destroy();
        const isFirmware = remote === `127.0.0.1:${FIRMWARE_PORT}`;
        const far = connect({ port: isFirmware ? ports.firmware : ports.api, host: "127.0.0.1", ...PIPE });
        for (const [one, other] of [
          [near, far],
          [far, near],
        ] as const) {
          tunnel.sockets.add(one);
          one.on("error", () => {});
          one.once("close", () => {
            tunnel.sockets.delete(one);
            other.destroy();
          });
          one.pipe(other);
        }
        return undefined;
      });
      const [host = "", port] = local.split(":");
      return new Promise((resolve) => {
        tunnel.server.once("error", ({ message }) => resolve({ code: 1, error: message }));
        tunnel.server.listen(Number(port), host, () => {
          tunnels.set(local, tunnel);
          resolve({ code: 0 });
        });
      });
    },
    connectLocalDelete: async (local) => {
      close(local);
      return { code: 0 };
    },
    getPeerInfo: async (peerId) => ({ code: 0, type: peers.has(peerId) ? 1 : 0 }),
    getVersion: () => "simulated",
  };
}
