import type { FileHandle } from "node:fs/promises";
import { pipeline } from "node:stream";
import { createZstdDecompress } from "node:zlib";

/** A few kilobytes can unpack to a full disk. */
export const MOST_UNPACKED = 2 * 1024 ** 3;
const PIECE = 1024 * 1024;

/** What a packed session holds, piece by piece. */
export async function* unpacked(file: FileHandle, size = Infinity): AsyncGenerator<Buffer> {
  const packed = file.createReadStream({ start: 0, end: Math.max(size - 1, 0), autoClose: false });
  let length = 0;
  for await (const chunk of pipeline(
    packed,
    createZstdDecompress({ chunkSize: PIECE }),
    () => {},
  ) as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MOST_UNPACKED) throw Object.assign(new Error("The session is too large"), { code: "Z_TOO_LARGE" });
    yield chunk;
  }
}
