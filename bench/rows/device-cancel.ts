import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { openWindow } from "../beside-device.ts";
import type { Row } from "../row.ts";

export default {
  name: "From a cancel in the page to the device's socket",
  unit: "ms",
  goal: { value: 50 },
  async prepare(scope) {
    const device = createServer(({ url, socket }, response) => {
      if (url === "/wait") device.emit("waits", socket);
      else response.end(JSON.stringify({ data: { device_sn: "WAITS" } }));
    });
    await new Promise<void>((resolve) => void device.listen(0, "127.0.0.1", resolve));
    scope.add(() => void device.close());
    const { port } = device.address() as AddressInfo;
    const { desk, window } = await openWindow(scope, { sn: "WAITS", host: "127.0.0.1", port });
    const ours = async () => {
      const waits = once(device, "waits");
      const asked = desk.inPage(window, async () => {
        const requestId = crypto.randomUUID();
        Object.assign(globalThis, { requestId });
        await globalThis.desktop?.deviceConnections?.request?.({ sn: "WAITS", path: "/wait", requestId });
      });
      const [socket] = (await waits) as [NodeJS.EventEmitter];
      const closed = once(socket, "close").then(() => Date.now());
      const cancelled = await desk.inPage(window, () => {
        const { requestId } = globalThis as unknown as { requestId: string };
        const now = Date.now();
        void globalThis.desktop?.deviceConnections?.cancelRequest?.("WAITS", requestId);
        return now;
      });
      await asked;
      return (await closed) - cancelled;
    };
    return { ours };
  },
} satisfies Row;
