import { DEVICE_MEDIA_SCHEME, servedAddress } from "#shared/own-schemes.ts";
import { openBesideDevice } from "../beside-device.ts";
import type { Row } from "../row.ts";

const FILM = 200 * 1024 * 1024;

export default {
  name: "A page reads 200 MB of a device through the host",
  unit: "ms",
  reference: "directly",
  goal: { ratio: 1.25 },
  async prepare(scope) {
    const { device, desk, window } = await openBesideDevice(scope, FILM);
    const path = `/api/v1/file/view?path=%2Ffilm&token=${device.token}`;
    const read = (address: string) => () =>
      desk.inPage(
        window,
        async (_, { address, length }) => {
          const begun = performance.now();
          const reader = (await fetch(address)).body?.getReader();
          let left = length;
          for (let read = await reader?.read(); read && !read.done; read = await reader?.read())
            left -= read.value.length;
          if (left) throw new Error(`${left} bytes are missing`);
          return performance.now() - begun;
        },
        { address, length: FILM },
      );
    const key = await desk.inPage(window, () => globalThis.desktop?.deviceConnections?.mediaKey);
    return {
      ours: read(servedAddress(`${DEVICE_MEDIA_SCHEME}://${device.sn}${path}`, key ?? "")),
      reference: read(device.url + path),
    };
  },
} satisfies Row;
