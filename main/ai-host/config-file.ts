import { createHash, randomBytes } from "node:crypto";
import {
  chmodSync,
  closeSync,
  fsyncSync,
  lstatSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { ConcurrentWriteError, DanglingSymlinkError } from "./config-errors.ts";

/** A file of another program, changed only while it is as it was read. */

type Stamped = { text: string; stamp: string };
const NOTHING = "nothing";

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";
const stampOf = (text: string) => createHash("sha256").update(text).digest("hex");

/** A missing file reads as an empty one. */
export function readWithStamp(path: string): Stamped {
  try {
    const text = readFileSync(path, "utf8");
    return { text, stamp: stampOf(text) };
  } catch (error) {
    if (isMissing(error)) return { text: "", stamp: NOTHING };
    throw error;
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
