import { randomUUID } from "node:crypto";
import { createSocket } from "node:dgram";
import { networkInterfaces } from "node:os";
import { port } from "#shared/device-route.ts";
import { isLocalIpv4, parseIpv4 } from "#shared/ipv4.ts";
import {
  type DiscoveredDevice,
  DISCOVERY_APP_ID,
  DISCOVERY_MAGIC,
  DISCOVERY_PACKET_CAP,
  DISCOVERY_PORT,
} from "#shared/lan-discovery.ts";
import { constant, matching, readJson, record, text } from "#shared/readers.ts";

/** Never fails. `onSend` is called once the question has gone out. */
export type Discover = (timeoutMs?: number, onSend?: () => void) => Promise<DiscoveredDevice[]>;

type Round = { sent: boolean; waiting: (() => void)[]; result: Promise<DiscoveredDevice[]> };

const MOST_DEVICES = 64;

const reply = record({
  type: constant("discover_response"),
  nonce: text(64),
  device_sn: matching(/^\s*[A-Za-z0-9_-]{1,64}\s*$/),
  port,
});

/**
 * What goes to everybody leaves by one adapter only, and that may lead to a virtual machine. So each network is asked by
 * its own address, too.
 */
export function broadcastAddresses(adapters = networkInterfaces()): string[] {
  const own = Object.values(adapters).flatMap((addresses = []) =>
    addresses.flatMap(({ address, netmask, internal }) => {
      const [numbers, mask] = [parseIpv4(address), parseIpv4(netmask)];
      if (internal || netmask === "255.255.255.255" || !isLocalIpv4(address) || !numbers || !mask) return [];
      return numbers.map((number, at) => number | (~(mask[at] ?? 0) & 255)).join(".");
    }),
  );
  return [...new Set(["255.255.255.255", ...own])];
}

type Asked = { broadcast?: string; from?: string; loopbackToo?: boolean };

/** Simulated devices are asked without a port that is open to the network. Only Linux has broadcasts there. */
export const onThisComputer = (platform = process.platform): Asked => ({
  broadcast: platform === "linux" ? "127.255.255.255" : "127.0.0.1",
  from: "127.0.0.1",
  loopbackToo: true,
});

/** Asks the whole local network which devices there are. Whoever asks during a round gets its result. */
export function lanDiscovery(asked: Asked = {}): Discover {
  let running: Round | undefined;
  return (timeoutMs, onSend) => {
    running ??= begin(asked, timeoutMs, () => (running = undefined));
    if (running.sent) onSend?.();
    else if (onSend) running.waiting.push(onSend);
    return running.result;
  };
}

function begin(
  { broadcast, from, loopbackToo = false }: Asked,
  timeoutMs: number | undefined,
  onOver: () => void,
): Round {
  const wanted = Number.isFinite(timeoutMs) ? Math.round(timeoutMs ?? 0) : 600;
  const nonce = randomUUID();
  const question = DISCOVERY_MAGIC + JSON.stringify({ type: "discover", app_id: DISCOVERY_APP_ID, nonce });
  const found = new Map<string, DiscoveredDevice>();
  const round: Round = { sent: false, waiting: [], result: Promise.resolve([]) };

  round.result = new Promise((resolve) => {
    const socket = createSocket("udp4");
    let over = false;
    const end = () => {
      if (over) return;
      over = true;
      clearTimeout(timer);
      socket.close();
      onOver();
      resolve([...found.values()]);
    };
    const timer = setTimeout(end, Math.min(Math.max(wanted, 100), 2000));
    socket.on("error", end);
    socket.on("message", (packet, sender) => {
      const device = parseLanDiscoveryResponse(packet, sender.address, nonce, loopbackToo);
      if (!device || found.size >= MOST_DEVICES) return;
      found.set(`${device.deviceSn}@${device.host}:${device.port}`, device);
    });
    socket.bind({ port: 0, ...(from && { address: from }) }, () => {
      try {
        socket.setBroadcast(true);
        const addresses = broadcast === undefined ? broadcastAddresses() : [broadcast];
        let open = addresses.length;
        for (const address of addresses)
          socket.send(question, DISCOVERY_PORT, address, (error) => {
            open--;
            if (!error) round.sent = true;
            if (round.sent) for (const tell of round.waiting.splice(0)) tell();
            else if (open === 0) end();
          });
      } catch {
        end();
      }
    });
  });
  return round;
}

/** The device behind an answer, at the address from which it came; null for anything that isn't one. */
export function parseLanDiscoveryResponse(
  packet: Buffer,
  sourceHost: string,
  expectedNonce: string,
  loopbackToo = false,
): DiscoveredDevice | null {
  if (packet.length > DISCOVERY_PACKET_CAP || !isLocalIpv4(sourceHost, loopbackToo)) return null;
  const said = packet.toString("utf8");
  if (!said.startsWith(DISCOVERY_MAGIC)) return null;
  const answer = readJson(said.slice(DISCOVERY_MAGIC.length), reply);
  if (answer?.nonce !== expectedNonce) return null;
  return { deviceSn: answer.device_sn.trim(), host: sourceHost, port: answer.port };
}
