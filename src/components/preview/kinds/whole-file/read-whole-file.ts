import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileChangedError } from "../reading/windowed-reader.ts";
import { EmptyFileError, FileTooLargeError } from "./file-errors.ts";

const PIECE_BYTES = 4 * 1024 * 1024;

type Reading = { most: number; signal: AbortSignal; onProgress?: (share: number) => void };

/** All bytes of one version of a file. */
export async function readWholeFile(
  client: Pick<LocalServerClient, "getFileBytes">,
  path: string,
  { most, signal, onProgress }: Reading,
): Promise<Uint8Array<ArrayBuffer>> {
  const read = (offset: number) =>
    client.getFileBytes(path, { range: { offset, length: PIECE_BYTES }, signal, timeoutMs: 60_000 });
  const first = await read(0);
  if (first.total === 0) throw new EmptyFileError(path);
  if (first.total === undefined) return (await client.getFileBytes(path, { maxBytes: most, signal })).bytes;
  if (first.total > most) throw new FileTooLargeError(path);
  if (first.bytes.length >= first.total) return first.bytes;
  const whole = new Uint8Array(first.total);
  whole.set(first.bytes);
  for (let at = first.bytes.length; at < whole.length;) {
    onProgress?.(at / whole.length);
    const { bytes, total, version } = await read(at);
    signal.throwIfAborted();
    if (total !== first.total || version !== first.version || !bytes.length) throw new FileChangedError(path);
    whole.set(bytes, at);
    at += bytes.length;
  }
  return whole;
}
