import { type FlateError, FlateErrorCode, unzipSync, zipSync } from "fflate";
import { DamagedFileError, FileTooLargeError } from "../whole-file/file-errors.ts";

/** More than any honest document has. */
const MOST_ENTRIES = 4000;
const MOST_BYTES = 256 * 1024 * 1024;

export type Package = Record<string, Uint8Array<ArrayBuffer>>;

/** Whether bytes are a package at all. Older documents aren't. */
export const isPackage = (bytes: Uint8Array): boolean => bytes[0] === 0x50 && bytes[1] === 0x4b;

/** A way of pressing that nobody here knows says nothing against the file. */
const isBroken = (error: unknown): boolean => {
  const code = (error as Partial<FlateError>).code;
  return typeof code === "number" && code !== FlateErrorCode.UnknownCompressionMethod;
};

/**
 * The parts of a document. A few bytes can unfold to more than the computer has, so what a package says of its size is
 * looked at first, and no part becomes larger than it says.
 */
export function unpack(bytes: Uint8Array): Package {
  let [entries, total] = [0, 0];
  const filter = ({ originalSize }: { originalSize: number }) => {
    entries++;
    total += originalSize;
    if (entries > MOST_ENTRIES || total > MOST_BYTES) throw new FileTooLargeError("a package that is too large");
    return true;
  };
  try {
    return unzipSync(bytes, { filter });
  } catch (error) {
    throw isBroken(error) ? new DamagedFileError("a broken package", { cause: error }) : error;
  }
}

/** Parts as a package again. Nothing is pressed together, as it is opened at once. */
export const repack = (parts: Package): Uint8Array<ArrayBuffer> => zipSync(parts, { level: 0 });
