import type { WindowPictures } from "../desktop/desktop.ts";
import type { XServer } from "./x-server.ts";

const WHOLE_PIXELS = 2;
const ALL_PLANES = 0xffffffff;

type Size = { width: number; height: number };

export const xPictures = (server: XServer): WindowPictures => ({
  async take(window) {
    const id = window?.id ?? server.root;
    try {
      const { width, height } = await server.ask<Size>("GetGeometry", id);
      const asked = ["GetImage", WHOLE_PIXELS, id, 0, 0, width, height, ALL_PLANES] as const;
      const { data } = await server.ask<{ data: Buffer }>(...asked);
      const rgb = new Uint8Array(width * height * 3);
      for (let from = 0, to = 0; to < rgb.length; from += 4, to += 3) {
        rgb[to] = data[from + 2] ?? 0;
        rgb[to + 1] = data[from + 1] ?? 0;
        rgb[to + 2] = data[from] ?? 0;
      }
      return { width, height, rgb };
    } catch {
      // It is closed, or lies minimised.
      return undefined;
    }
  },
});
