import { createServer } from "node:net";

/** Nothing else listens here; holding it means holding the block of addresses around it. */
const CLAIM_PORT = 47_110;
const BLOCKS = 255;

export type ClaimedAddresses = {
  /** Which block it is. Homes that run side by side have different ones. */
  block: number;
  /** The loopback addresses that devices may take, each with all its ports free. */
  hosts: string[];
  release: () => Promise<void>;
};

/** A client may still hold connections to the addresses of the last home, so the next one takes others. */
let next = process.pid;

/**
 * Every device needs its true ports, so every device needs an address of its own. Linux has the whole of 127/8 for
 * that; where only 127.0.0.1 exists, there is one device. Block 0 is for the home that is the same at every start.
 */
export async function claimAddresses(lasting: boolean): Promise<ClaimedAddresses> {
  for (let tried = 0; tried < BLOCKS; tried += 1) {
    const block = lasting && tried === 0 ? 0 : 1 + (next++ % (BLOCKS - 1));
    const claim = await listen(`127.1.${block}.1`);
    if (claim === "taken") continue;
    if (claim === "no such address") return { block: 0, hosts: ["127.0.0.1"], release: async () => {} };
    return { block, hosts: [2, 3, 4, 5].map((last) => `127.1.${block}.${last}`), release: claim };
  }
  throw new Error("all loopback addresses for simulated devices are taken");
}

function listen(host: string): Promise<"taken" | "no such address" | (() => Promise<void>)> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => socket.destroy());
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve("taken");
      else if (error.code === "EADDRNOTAVAIL") resolve("no such address");
      else reject(error);
    });
    server.listen(CLAIM_PORT, host, () => {
      resolve(() => new Promise((done) => void server.close(() => done())));
    });
  });
}
