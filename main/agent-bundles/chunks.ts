import type { DeviceTarget } from "#shared/agent-bundles.ts";
import { putFilePart } from "./send-file.ts";

const CHUNK_IDLE_MS = 60_000;

type Wishes = {
  zipPath: string;
  size: number;
  target: DeviceTarget;
  signal: AbortSignal;
  /** Where the device is reached now; another chunk may take another way. */
  origin: () => Promise<string>;
  onSent: (bytes: number) => void;
  idleMs?: number | undefined;
};

export function chunkPlan(size: number, chunkBytes: number): number {
  if (!Number.isSafeInteger(size) || size < 1) throw new Error("bundle size must be a positive integer");
  if (!Number.isSafeInteger(chunkBytes) || chunkBytes < 1) throw new Error("chunk size must be a positive integer");
  return Math.ceil(size / chunkBytes);
}

/** One after the other, in order. The first that fails ends it; another try begins at the first again. */
export async function uploadBundleChunks(wishes: Wishes) {
  const { zipPath, size, target, signal, origin, onSent, idleMs = CHUNK_IDLE_MS } = wishes;
  const { uploadId, token, chunkBytes, totalChunks } = target;
  if (chunkPlan(size, chunkBytes) !== totalChunks)
    throw new Error("chunk count does not match the count declared to the device");
  if (!/^[\da-f]{32}$/.test(uploadId)) throw new Error("upload id is malformed");
  for (let index = 0; index < totalChunks; index++) {
    signal.throwIfAborted();
    const from = index * chunkBytes;
    const status = await putFilePart({
      path: zipPath,
      from,
      size: Math.min(chunkBytes, size - from),
      url: `${await origin()}/api/v1/agent-import/uploads/${uploadId}/chunks/${index}`,
      headers: { authorization: `Bearer ${token}`, "content-type": "application/octet-stream" },
      signal,
      idleMs,
      late: `chunk ${index} timed out`,
      onSent: (bytes) => onSent(from + bytes),
    });
    if (status < 200 || status > 299) throw new Error(`device rejected chunk ${index}: HTTP ${status}`);
  }
  return { sentChunks: totalChunks, totalChunks, sentBytes: size, totalBytes: size };
}
