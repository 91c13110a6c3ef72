import type { ServerResponse } from "node:http";
import { type PeerNews, type PeerPorts, SIMULATED_PEERS_PATH } from "#shared/simulated-peers.ts";
import { serve } from "./http/serve.ts";

type Peer = {
  id: string;
  ports: PeerPorts;
  up: boolean;
  /** Without power nothing is there to which a tunnel could lead. */
  isPowered: boolean;
};

export type PeerServer = Awaited<ReturnType<typeof startPeerServer>>;

/** What stands behind the tunnel library: it knows where the peers are, and tells every library that is signed in. */
export async function startPeerServer(host?: string) {
  /** By the device's serial number. */
  const peers = new Map<string, Peer>();
  const signedIn = new Set<ServerResponse>();
  const write = (to: ServerResponse, news: PeerNews) => void to.write(`${JSON.stringify(news)}\n`);
  const tell = (news: PeerNews) => signedIn.forEach((library) => write(library, news));
  const newsOf = ({ id, ports, up, isPowered }: Peer): PeerNews => (up && isPowered ? { up: id, ports } : { down: id });
  const change = (sn: string, edit: Partial<Pick<Peer, "up" | "isPowered">>) => {
    const peer = peers.get(sn);
    if (!peer) return;
    const before = peer.up && peer.isPowered;
    Object.assign(peer, edit);
    if (before !== (peer.up && peer.isPowered)) tell(newsOf(peer));
  };

  const listener = await serve({
    ...(host && { host }),
    answer: async ({ method, path, gone }) => {
      if (method !== "GET" || path !== SIMULATED_PEERS_PATH) return { status: 404 };
      const stream = (library: ServerResponse) => {
        signedIn.add(library);
        gone.addEventListener("abort", () => signedIn.delete(library), { once: true });
        library.flushHeaders();
        for (const peer of peers.values()) write(library, newsOf(peer));
      };
      return { status: 200, headers: { "content-type": "application/x-ndjson" }, stream };
    },
  });

  return {
    /** Where the library signs in, as "host:port". */
    address: new URL(listener.url).host,
    add(sn: string, id: string, ports: PeerPorts): void {
      const peer = { id, ports, up: true, isPowered: true };
      peers.set(sn, peer);
      tell(newsOf(peer));
    },
    /** The device comes, or goes where no tunnel leads. */
    turn: (sn: string, up: boolean): void => change(sn, { up }),
    power: (sn: string, isPowered: boolean): void => change(sn, { isPowered }),
    /** The library loses the tunnels to the device, which is still there. */
    cut: (sn: string) => tell({ cut: peers.get(sn)?.id ?? "" }),
    /** Every library ends by itself. */
    stopLibraries: () => tell({ stop: true }),
    close: listener.close,
  };
}
