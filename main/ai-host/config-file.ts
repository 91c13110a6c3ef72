import { createHash, randomBytes } from "node:crypto";
import {
  chmodSync,
  closeSync,
  fsyncSync,
  lstatSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { renameSync } from "#platform/rename.ts";
import { ConcurrentWriteError, DanglingSymlinkError, UnreadableConfigError } from "./config-errors.ts";

/** A file of another program, changed only while it is as it was read. */

type Stamped = { text: string; stamp: string };
const NOTHING = "nothing";

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";
const stampOf = (content: Uint8Array) => createHash("sha256").update(content).digest("hex");
const utf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/** A missing file reads as an empty one. What is no UTF-8 can't be written back as it was, so it isn't read either. */
export function readWithStamp(path: string): Stamped {
  try {
    const content = readFileSync(path);
    return { text: utf8.decode(content), stamp: stampOf(content) };
  } catch (error) {
    if (isMissing(error)) return { text: "", stamp: NOTHING };
    throw new UnreadableConfigError("the file can't be read", { cause: error });
  }
}

/** Where the content really lies. The user's link stays one. */
function placeOf(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
    if (lstatSync(path, { throwIfNoEntry: false })) throw new DanglingSymlinkError(path);
    return path;
  }
}

/** Whoever reads sees the old or the new text, and a change that came in between stays. */
export function writeAtomically(path: string, text: string, stamp: string): void {
  const place = placeOf(path);
  const mode = statSync(place, { throwIfNoEntry: false })?.mode;
  const temporary = `${place}.${process.pid}.${randomBytes(4).toString("hex")}.tmp`;
  try {
    const file = openSync(temporary, "wx", 0o600);
    try {
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    if (mode !== undefined) chmodSync(temporary, mode & 0o7777);
    if (readWithStamp(path).stamp !== stamp) throw new ConcurrentWriteError("the file was changed meanwhile");
    renameSync(temporary, place);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
