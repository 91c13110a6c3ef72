import { NetFetchResponseTooLargeError, readResponseBuffer } from "./network/read-response.ts";

/** The whole body, if it has at most `maxBytes`. */
export async function readBoundedBytes(response: Response, maxBytes: number): Promise<Uint8Array> {
  try {
    return (await readResponseBuffer(response, maxBytes)).bytes;
  } catch (error) {
    throw error instanceof NetFetchResponseTooLargeError ? new Error("web-service response too large") : error;
  }
}

/** The beginning of a text body, up to the chunk that would pass `maxBytes`. */
export async function readTextCapped(
  response: Response,
  maxBytes: number,
  onProgress?: () => void,
): Promise<{ text: string; truncated: boolean }> {
  const decoder = new TextDecoder();
  let text = "";
  let length = 0;
  for await (const chunk of response.body ?? []) {
    onProgress?.();
    length += chunk.length;
    if (length > maxBytes) return { text: text + decoder.decode(), truncated: true };
    text += decoder.decode(chunk, { stream: true });
  }
  return { text: text + decoder.decode(), truncated: false };
}
