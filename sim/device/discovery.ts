import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import { DISCOVERY_APP_ID, DISCOVERY_MAGIC, DISCOVERY_PACKET_CAP, DISCOVERY_PORT } from "#shared/lan-discovery.ts";
import { constant, readJson, record, text } from "#shared/readers.ts";
import type { Device } from "./device.ts";

const question = record({ type: constant("discover"), app_id: constant(DISCOVERY_APP_ID), nonce: text(64) });

type Heard = Pick<Device, "sn" | "host" | "port" | "scope">;
type Hear = (packet: Buffer, sender: RemoteInfo) => void;

/** The devices of this process that share one listener. */
const together = new Set<Hear>();
let ears: Promise<Socket> | undefined;

function open(port: number, address?: string): Promise<Socket> {
  const socket = createSocket({ type: "udp4", reuseAddr: port !== 0 });
  return new Promise((resolve, reject) => {
    socket.once("error", reject);
    socket.bind({ port, ...(address && { address }) }, () => {
      socket.off("error", reject);
      socket.on("error", () => {});
      resolve(socket);
    });
  });
}

async function hearTogether(device: Heard, hear: Hear): Promise<void> {
  together.add(hear);
  device.scope.add(() => {
    together.delete(hear);
    if (together.size) return;
    ears?.then((socket) => socket.close()).catch(() => {});
    ears = undefined;
  });
  ears ??= open(DISCOVERY_PORT, "127.0.0.1").then((socket) =>
    socket.on("message", (packet, sender) => {
      for (const one of together) one(packet, sender);
    }),
  );
  await ears;
}

/**
 * Answers clients that look for devices. Linux brings a broadcast to all that listen on this computer, which others don't.
 * There, whoever listens on all addresses would also open a port to the network, and the firewall ask about it.
 */
export async function answerDiscovery(
  device: Heard,
  isOnLan: () => boolean,
  hasBroadcasts = process.platform === "linux",
): Promise<void> {
  // Clients take the sender's address as the device's, so the answer has to leave from there.
  const mouth = await open(0, device.host);
  device.scope.add(() => mouth.close());
  const hear: Hear = (packet, sender) => {
    const said = packet.toString("utf8");
    if (!isOnLan() || packet.length > DISCOVERY_PACKET_CAP || !said.startsWith(DISCOVERY_MAGIC)) return;
    const asked = readJson(said.slice(DISCOVERY_MAGIC.length), question);
    if (!asked) return;
    const answer = { type: "discover_response", nonce: asked.nonce, device_sn: device.sn, port: device.port };
    mouth.send(DISCOVERY_MAGIC + JSON.stringify(answer), sender.port, sender.address);
  };
  if (!hasBroadcasts) return hearTogether(device, hear);
  const own = await open(DISCOVERY_PORT);
  device.scope.add(() => own.close());
  own.on("message", hear);
}
