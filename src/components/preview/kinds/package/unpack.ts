import { unzipSync, zipSync } from "fflate";

/** More than any honest document has. */
const MOST_ENTRIES = 4000;
const MOST_BYTES = 256 * 1024 * 1024;

export type Package = Record<string, Uint8Array<ArrayBuffer>>;

/** Whether bytes are a package at all. Older documents aren't. */
export const isPackage = (bytes: Uint8Array): boolean => bytes[0] === 0x50 && bytes[1] === 0x4b;

/**
 * The parts of a document. A few bytes can unfold to more than the computer has, so what a package says of its size is
 * looked at first, and no part becomes larger than it says.
 */
export function unpack(bytes: Uint8Array): Package {
  let [entries, total] = [0, 0];
  return unzipSync(bytes, {
    filter: ({ originalSize }) => {
      entries++;
      total += originalSize;
      if (entries > MOST_ENTRIES || total > MOST_BYTES) throw new Error("This package is too large to be opened");
      return true;
    },
  });
}

/** Parts as a package again. Nothing is pressed together, as it is opened at once. */
export const repack = (parts: Package): Uint8Array<ArrayBuffer> => zipSync(parts, { level: 0 });
