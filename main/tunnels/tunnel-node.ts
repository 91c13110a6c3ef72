import { randomUUID } from "node:crypto";
import { createServer, type AddressInfo } from "node:net";
import { setTimeout as after } from "node:timers/promises";
import type { Log } from "#platform/shell.ts";
import { constant, record } from "#shared/readers.ts";
import { LIBRARY_EVENTS } from "./library.ts";
import type { LibraryHost } from "./library-host.ts";

type Off = () => void;

/** The library as the sessions of the devices see it. */
export type TunnelNode = {
  getState(): { started: boolean; loggedIn: boolean; epoch: number };
  /** Starts the library unless it runs. Never fails. */
  start(): Promise<void>;
  /** Hears when the state has changed. */
  subscribe(listener: () => void): Off;
  onTunnelDeleted(listener: (localPort: number) => void): Off;
  onPeerEvent(listener: (peerId: string, event: "up" | "down") => void): Off;
  /** Answers the local port of the new tunnel. */
  openTunnel(peerId: string, remotePort: number): Promise<number>;
  closeTunnel(localPort: number): void;
  isPeerOnline(peerId: string): Promise<boolean>;
};

const accepted = record({ code: constant(0) });
/** A library that ends as soon as it has started isn't started again and again. */
const LEAST_BETWEEN_STARTS_MS = 1000;
/** Another program can take a free port before the library has it. */
const MOST_PORTS = 3;

export function tunnelNode(host: LibraryHost, log: Log): TunnelNode {
  /** A name for this run only; the tunnel's server learns nothing lasting about the computer. */
  const nodeId = randomUUID();
  let signedInto = -1;
  let startedAt = -Infinity;
  let starting: Promise<void> | undefined;
  const startLibrary = async () => {
    await after(Math.max(0, startedAt + LEAST_BETWEEN_STARTS_MS - performance.now()), undefined, { ref: false });
    startedAt = performance.now();
    try {
      const { code, error } = await host.startPeertun({ nodeId });
      if (code !== 0) log("warning", `[peertun] the library didn't start: ${error ?? code}`);
    } catch (error) {
      log("warning", "[peertun] the library didn't start", error);
    }
  };
  host.listen(({ event }) => {
    if (event === LIBRARY_EVENTS.signedIn) signedInto = host.sdkEpoch;
    if (event === LIBRARY_EVENTS.signedOut) signedInto = -1;
  });
  const on = (events: readonly number[], listener: (parameter: string, event: number) => void) =>
    host.listen(({ event, parameter }) => {
      if (events.includes(event)) listener(String(parameter), event);
    });

  return {
    getState: () => ({ started: host.started, loggedIn: signedInto === host.sdkEpoch, epoch: host.sdkEpoch }),
    start: () => (starting ??= startLibrary().finally(() => (starting = undefined))),
    subscribe: (listener) => on([LIBRARY_EVENTS.stopped, LIBRARY_EVENTS.signedIn, LIBRARY_EVENTS.signedOut], listener),
    onTunnelDeleted: (listener) =>
      on([LIBRARY_EVENTS.tunnelDeleted], (local) => listener(Number(local.slice(local.lastIndexOf(":") + 1)))),
    onPeerEvent: (listener) =>
      on([LIBRARY_EVENTS.peerUp, LIBRARY_EVENTS.peerDown], (peerId, event) =>
        listener(peerId, event === LIBRARY_EVENTS.peerUp ? "up" : "down"),
      ),
    openTunnel: async (peerId, remotePort) => {
      let answer: unknown;
      for (let tried = 0; tried < MOST_PORTS; tried += 1) {
        const localPort = await freePort();
        answer = await host.addMainProcessTunnel(peerId, remotePort, localPort);
        if (accepted(answer)) return localPort;
      }
      throw new Error(`The library opened no tunnel: ${JSON.stringify(answer)}`);
    },
    closeTunnel: (localPort) => void host.deleteTunnel(localPort),
    isPeerOnline: (peerId) => host.isPeertunPeerOnline(peerId),
  };
}

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve, reject) => server.once("error", reject).listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}
