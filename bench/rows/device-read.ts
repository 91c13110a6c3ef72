import { openBesideDevice } from "../beside-device.ts";
import { type Row, timeOf } from "../row.ts";

const READS = 101;
// Needs no token, so that nothing but the way is measured.
const PATH = "/api/v1/device/info";

const middleOf = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

export default {
  name: "A small read of a device: what page and host add",
  unit: "ms",
  goal: { value: 3 },
  async prepare(scope) {
    const { device, desk, window } = await openBesideDevice(scope);
    const throughHost = () =>
      desk.inPage(
        window,
        async (_, { sn, path, reads }) => {
          const times: number[] = [];
          for (let at = 0; at < reads; at += 1) {
            const begun = performance.now();
            const request = { sn, path, requestId: crypto.randomUUID() };
            const answer = await globalThis.desktop?.deviceConnections?.request?.(request);
            times.push(performance.now() - begun);
            if (!answer?.ok || answer.status !== 200) throw new Error("The device can't be read");
          }
          return times;
        },
        { sn: device.sn, path: PATH, reads: READS },
      );
    const directly = async () => {
      const times: number[] = [];
      const read = async () => (await fetch(device.url + PATH)).text();
      for (let at = 0; at < READS; at += 1) times.push(await timeOf(read));
      return times;
    };
    return { ours: async () => middleOf(await throughHost()) - middleOf(await directly()) };
  },
} satisfies Row;
