import type { BigIntStats } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { BoundedMap } from "#shared/bounded-map.ts";
import { holdsKey } from "#shared/known-secrets.ts";
import { fileVersionOf } from "./checked-file.ts";

const PIECE = 1_048_576;
/** Longer than any key, which could lie across two pieces. */
const OVERLAP = 16_384;
const BEGIN = 8192;
const MOST_KNOWN = 500;

/** Knows which texts hold keys. A file is judged as a whole, or its keys could be read in halves, and once for each version. */
export class KeyTexts {
  readonly #known = new BoundedMap<string, Promise<boolean>>(MOST_KNOWN);

  holdsKey(handle: FileHandle, found: BigIntStats): Promise<boolean> {
    const version = fileVersionOf(found);
    const known = this.#known.get(version) ?? judge(handle);
    this.#known.set(version, known);
    known.catch(() => this.#known.delete(version));
    return known;
  }
}

async function judge(handle: FileHandle): Promise<boolean> {
  let before = "";
  for (let at = 0; ;) {
    const { bytesRead, buffer } = await handle.read(Buffer.alloc(PIECE), 0, PIECE, at);
    if (bytesRead === 0) return false;
    const bytes = buffer.subarray(0, bytesRead);
    if (at === 0 && !isText(bytes.subarray(0, BEGIN))) return false;
    // Some texts of Windows have two bytes for each letter.
    const text = before + bytes.toString("latin1").replaceAll("\0", "");
    if (holdsKey(text)) return true;
    before = text.slice(-OVERLAP);
    at += bytesRead;
  }
}

const isText = (begin: Buffer): boolean =>
  !begin.includes(0) || ["fffe", "feff"].includes(begin.subarray(0, 2).toString("hex"));
