import { FIRMWARE_PORT } from "#shared/device-ports.ts";
import { UPLOAD_PATH } from "#shared/transfer/device-upload.ts";
import { serve } from "../http/serve.ts";
import type { Listener, Service } from "../http/serve.ts";
import { watchersOf } from "./browser/sessions.ts";
import { acceptSockets } from "./chat/accept.ts";
import type { Device, Way } from "./device.ts";
import { firmwareGate } from "./firmware/gate.ts";
import { gate } from "./gate.ts";
import { pcNodesOf } from "./pc-node/nodes.ts";

/** Packages with apps are long. */
const LONGEST_BODY = 512 * 1024 * 1024;

const exposedHeaders =
  "x-morvane-cloud-auth-error, x-morvane-server-contract-version, x-morvane-auth-rejection, retry-after, " +
  "content-range, content-length, accept-ranges, etag, x-play-mode, x-request-id, x-trace-id";

/** Pieces of uploads go straight to the disk. */
const isUpload = (url = "") => url.split("?", 1)[0]!.endsWith(UPLOAD_PATH);

/** Both services of a device as one way leads to them. */
type OpenWay = { api: Listener; firmware: Listener; close: () => Promise<void> };

/** Only the LAN has the true ports; the other ways end at free ones on loopback. */
export async function openWay(device: Device, way: Way): Promise<OpenWay> {
  const listen = (port: number, service: Service) =>
    way === "lan" ? listenNear({ ...service, host: device.host, port }) : serve(service);
  const api = await listen(device.port, {
    exposedHeaders,
    takesForms: true,
    isFlowing: ({ method, url }) => method === "POST" && isUpload(url),
    bodyCap: LONGEST_BODY,
    answer: gate(device, way),
  });
  api.server.on("upgrade", acceptSockets(device, way));
  if (way === "lan") device.port = api.port;
  const firmware = await listen(FIRMWARE_PORT, { answer: firmwareGate(device, way) }).catch(async (error) => {
    await api.close();
    throw error;
  });
  device.power.onLoss(() => {
    api.server.closeAllConnections();
    firmware.server.closeAllConnections();
  });
  return {
    api,
    firmware,
    close: async () => {
      for (const { socket, way: taken } of device.chat.connections) {
        if (taken !== way) continue;
        socket.close(1000);
        socket.terminate();
      }
      for (const [socket, taken] of watchersOf(device)) if (taken === way) socket.terminate();
      pcNodesOf(device).leave(way);
      await Promise.all([api.close(), firmware.close()]);
    },
  };
}

/** Some computers run a service of their own at a device's port, on all addresses. Clients learn of another port. */
const listenNear = (service: Service): Promise<Listener> =>
  serve(service).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EADDRINUSE") throw error;
    return serve({ ...service, port: 0 });
  });

/** Turns the device's presence on the local network on and off, one change after the other. */
export class LanSwitch {
  readonly #device: Device;
  #open: Promise<OpenWay | null>;
  on = true;

  constructor(device: Device) {
    this.#device = device;
    this.#open = openWay(device, "lan");
  }

  turn(on: boolean): void {
    this.on = on;
    this.#open = this.#open.then(async (open) => {
      if (on) return open ?? openWay(this.#device, "lan");
      await open?.close();
      return null;
    });
    this.#open.catch(() => {});
  }

  async close(): Promise<void> {
    this.turn(false);
    await this.#open.catch(() => {});
  }

  /** Settles when the listeners are as they were last asked to be; fails when they can't. */
  async settled(): Promise<void> {
    await this.#open;
  }
}
