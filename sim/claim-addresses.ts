import { createHash } from "node:crypto";
import { createServer } from "node:net";

/** Nothing else listens here; holding it means holding the block of addresses around it. */
const CLAIM_PORT = 47_110;
/** So many that a run of all tests hardly needs one of them twice. */
const BLOCKS = 200 * 255;

type Claim = { release: () => Promise<void> };
export type ClaimedAddresses = Claim & {
  block: number;
  /**
   * The address of the clouds, and of what leads tunnels to devices: whoever still asks a home that has ended never meets
   * another one at its old port.
   */
  clouds: string;
  /** The loopback addresses that devices may take, each with all its ports free. */
  hosts: string[];
};

/**
 * A client may still ask at the addresses of the last home, so the next one takes others, and processes that began one after
 * the other begin far apart.
 */
let next = process.pid * 7919;

/**
 * Every device needs its true ports, so every device needs an address of its own. Linux has the whole of 127/8 for
 * that; where only 127.0.0.1 exists, there is one device.
 */
export async function claimAddresses(preferred?: number): Promise<ClaimedAddresses> {
  for (let tried = 0; tried < BLOCKS; tried += 1) {
    const block = (preferred !== undefined && tried === 0 ? preferred : next++) % BLOCKS;
    const host = (last: number) => `127.${1 + Math.floor(block / 255)}.${block % 255}.${last}`;
    const claim = await hold(host(1), CLAIM_PORT);
    if (claim === "taken") continue;
    if (claim === "no such address")
      return { block, clouds: "127.0.0.1", hosts: ["127.0.0.1"], release: async () => {} };
    return { ...claim, block, clouds: host(1), hosts: [2, 3, 4, 5, 6, 7, 8, 9].map(host) };
  }
  throw new Error("all loopback addresses for simulated devices are taken");
}

/** Undefined when another running home uses the folder. A port holds the claim, so it ends with its process. */
export async function claimFolder(folder: string): Promise<Claim | undefined> {
  const port = 20_000 + (createHash("sha256").update(folder).digest().readUInt32BE() % 20_000);
  const apart = await hold("127.255.0.1", port);
  const claim = apart === "no such address" ? await hold("127.0.0.1", port) : apart;
  return typeof claim === "string" ? undefined : claim;
}

function hold(host: string, port: number): Promise<"taken" | "no such address" | Claim> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => socket.destroy());
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve("taken");
      else if (error.code === "EADDRNOTAVAIL") resolve("no such address");
      else reject(error);
    });
    server.listen(port, host, () => {
      resolve({ release: () => new Promise((done) => void server.close(() => done())) });
    });
  });
}
