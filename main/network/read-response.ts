export class NetFetchResponseTooLargeError extends Error {
  readonly maxBytes: number;

  constructor(maxBytes: number) {
    super(`the response is larger than ${maxBytes} bytes`);
    this.name = "NetFetchResponseTooLargeError";
    this.maxBytes = maxBytes;
  }
}

/**
 * The body's bytes, never more than the cap in memory whatever the server sends. A longer body is cut there, or fails
 * when it may not be cut.
 */
export async function readResponseBuffer(
  response: Response,
  maxBytes = Infinity,
  truncate = false,
): Promise<{ bytes: Uint8Array; truncated: boolean }> {
  if (!truncate && Number(response.headers.get("content-length")) > maxBytes) {
    void response.body?.cancel().catch(() => {});
    throw new NetFetchResponseTooLargeError(maxBytes);
  }
  const chunks: Uint8Array[] = [];
  let total = 0;
  // Leaving the loop early cancels the stream.
  for await (const chunk of response.body ?? []) {
    const room = maxBytes - total;
    if (chunk.byteLength > room) {
      if (!truncate) throw new NetFetchResponseTooLargeError(maxBytes);
      chunks.push(chunk.subarray(0, room));
      return { bytes: Buffer.concat(chunks), truncated: true };
    }
    chunks.push(chunk);
    total += chunk.byteLength;
  }
  return { bytes: Buffer.concat(chunks), truncated: false };
}
