import { repack, unpack } from "./unpack.ts";

/** Opens packages beside the page, which answers all the while. */
addEventListener("message", ({ data }: MessageEvent<Uint8Array>) => {
  try {
    const opened = repack(unpack(data));
    postMessage({ opened }, { transfer: [opened.buffer] });
  } catch (error) {
    postMessage({ error: String(error) });
  }
});
