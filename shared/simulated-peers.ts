import { port } from "./device-route.ts";
import { constant, either, filledText, record, type ReadBy } from "./readers.ts";

/** Where a simulated home tells the stand-in of the tunnel library about its peers, one JSON record a line. */
export const SIMULATED_PEERS_PATH = "/sim/peers";

const peer = filledText(512);
const ports = record({ api: port, firmware: port });
export type PeerPorts = ReadBy<typeof ports>;

export const peerNews = either(
  either(
    /** The peer is there; its two services answer at these ports of loopback. */
    record({ up: peer, ports }),
    record({ down: peer }),
  ),
  either(
    /** All tunnels to the peer are taken away. */
    record({ cut: peer }),
    /** The library ends by itself. */
    record({ stop: constant(true) }),
  ),
);
export type PeerNews = ReadBy<typeof peerNews>;
