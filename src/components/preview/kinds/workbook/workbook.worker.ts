import { readWorkbook } from "./read-workbook.ts";

/** Reads workbooks beside the page: a large one takes seconds. */
addEventListener("message", ({ data }: MessageEvent<Uint8Array<ArrayBuffer>>) => {
  try {
    postMessage(readWorkbook(data));
  } catch (error) {
    postMessage({ error: String(error) });
  }
});
