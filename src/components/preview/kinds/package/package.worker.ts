import { tellFailure } from "../whole-file/file-errors.ts";
import { repack, unpack } from "./unpack.ts";

/** Opens packages beside the page, which answers all the while. */
addEventListener("message", ({ data }: MessageEvent<{ bytes: Uint8Array }>) => {
  try {
    const opened = repack(unpack(data.bytes));
    postMessage({ opened }, { transfer: [opened.buffer] });
  } catch (error) {
    postMessage(tellFailure(error));
  }
});
