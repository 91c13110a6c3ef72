import { createSocket } from "node:dgram";
import { DISCOVERY_APP_ID, DISCOVERY_MAGIC, DISCOVERY_PACKET_CAP, DISCOVERY_PORT } from "#shared/lan-discovery.ts";
import { constant, readJson, record, text } from "#shared/readers.ts";
import type { Device } from "./device.ts";

const question = record({ type: constant("discover"), app_id: constant(DISCOVERY_APP_ID), nonce: text(64) });

/** Answers the broadcasts of clients that look for devices. */
export async function answerDiscovery(device: Device, isOnLan: () => boolean): Promise<void> {
  const ears = createSocket({ type: "udp4", reuseAddr: true });
  // Clients take the sender's address as the device's, so the answer has to leave from there.
  const mouth = createSocket("udp4");
  const bound = (socket: typeof ears, port: number, address?: string) =>
    new Promise<void>((resolve, reject) => {
      socket.once("error", reject);
      socket.bind({ port, ...(address && { address }) }, () => {
        socket.off("error", reject);
        socket.on("error", () => {});
        resolve();
      });
      device.scope.add(() => socket.close());
    });
  await Promise.all([bound(ears, DISCOVERY_PORT), bound(mouth, 0, device.host)]);

  ears.on("message", (packet, sender) => {
    const said = packet.toString("utf8");
    if (!isOnLan() || packet.length > DISCOVERY_PACKET_CAP || !said.startsWith(DISCOVERY_MAGIC)) return;
    const asked = readJson(said.slice(DISCOVERY_MAGIC.length), question);
    if (!asked) return;
    const answer = { type: "discover_response", nonce: asked.nonce, device_sn: device.sn, port: device.port };
    mouth.send(DISCOVERY_MAGIC + JSON.stringify(answer), sender.port, sender.address);
  });
}
