/** The body was longer than its reader allows. */
export class ResponseTooLarge extends Error {
  constructor(maxBytes: number) {
    super(`response exceeds ${maxBytes} bytes`);
  }
}

/** Reads no further than `maxBytes`; a longer body fails with `ResponseTooLarge`. */
export async function readBoundedText(response: Response, maxBytes?: number): Promise<string> {
  return new TextDecoder().decode((await readBoundedBytes(response, maxBytes)).bytes);
}

/** With `truncate` a longer body is cut at `maxBytes`. */
export async function readBoundedBytes(
  response: Response,
  maxBytes?: number,
  truncate = false,
): Promise<{ bytes: Uint8Array<ArrayBuffer>; truncated: boolean }> {
  if (maxBytes === undefined) return { bytes: new Uint8Array(await response.arrayBuffer()), truncated: false };
  if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) throw new Error("invalid response size limit");
  if (!truncate && Number(response.headers.get("content-length")) > maxBytes) {
    void response.body?.cancel().catch(() => {});
    throw new ResponseTooLarge(maxBytes);
  }
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let room = maxBytes;
  const reader = response.body?.getReader();
  for (let read = await reader?.read(); read && !read.done; read = await reader?.read()) {
    chunks.push(read.value.subarray(0, room));
    room -= read.value.length;
    if (room >= 0) continue;
    void reader?.cancel().catch(() => {});
    if (!truncate) throw new ResponseTooLarge(maxBytes);
    break;
  }
  return { bytes: joined(chunks), truncated: room < 0 };
}

/** In the page itself: a `Blob` goes to the browser's process and back, which takes longer than most answers. */
function joined(chunks: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(chunks.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}
