import { open } from "node:fs/promises";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { rename } from "#platform/rename.ts";
import { createSiblingTemporaryPath, removeTemporaryFile } from "../files/atomic-file.ts";

/**
 * Streams a response's body into a file that takes its place only when it is whole. `checkCurrent` throws when the
 * download is no longer wanted.
 */
export async function writeResponseBodyToFile(
  response: Response,
  filePath: string,
  signal: AbortSignal,
  checkCurrent: () => void = () => {},
  onProgress: () => void = () => {},
): Promise<void> {
  if (!response.body) throw new Error("response body is not streamable");
  const check = () => {
    signal.throwIfAborted();
    checkCurrent();
  };
  const temporary = createSiblingTemporaryPath(filePath, "download");
  const begin = async () => {
    check();
    return open(temporary, "wx");
  };
  const file = await begin().catch(async (error: unknown) => {
    // Nobody reads the body, and it would hold its connection.
    await response.body?.cancel();
    throw error;
  });
  const counted = new Transform({
    transform: (chunk, _, done) => {
      onProgress();
      done(null, chunk);
    },
  });
  try {
    await pipeline(Readable.from(response.body), counted, file.createWriteStream({ flush: true }), { signal });
    check();
    await rename(temporary, filePath);
  } catch (error) {
    await removeTemporaryFile(temporary);
    throw signal.aborted ? signal.reason : error;
  }
}
