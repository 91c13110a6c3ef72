import { lanDiscovery } from "#main/device/lan-discovery.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { type Row, timeOf } from "../row.ts";

const DEVICES = ["BENCH-A", "BENCH-B", "BENCH-C"];
/** The shortest for which a question may wait. */
const ROUND = 100;

export default {
  name: "Three devices are found in the local network",
  unit: "ms",
  goal: { value: 600 },
  async prepare(scope) {
    for (const sn of DEVICES) {
      const device = await TestClient.start({ sn });
      scope.add(() => void device.close());
    }
    const discover = lanDiscovery({ broadcast: "127.255.255.255", loopbackToo: true });
    return {
      async ours() {
        let found: string[] = [];
        const time = await timeOf(async () => (found = (await discover(ROUND)).map(({ deviceSn }) => deviceSn)));
        return DEVICES.every((sn) => found.includes(sn)) ? time : Infinity;
      },
    };
  },
} satisfies Row;
