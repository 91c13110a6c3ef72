import { constants, type BigIntStats } from "node:fs";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { Refusal } from "../answers.ts";
import { pathOfHandle } from "./paths.ts";

export type Checked = { handle: FileHandle; found: BigIntStats };

/** Changes whenever the file does. */
export const fileVersionOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string =>
  [dev, ino, size, mtimeNs, ctimeNs].map((part) => part.toString(36)).join("-");

export const changed = () => new Refusal("pc_file_changed", "the file has changed");

/** Some systems don't know one of these. A pipe that is opened like a file would hold us up for ever. */
const HOW = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Opens what stands at a real path. Between the check of a path and its opening somebody may put a link there, so both
 * are compared once more when it is open.
 */
export async function openChecked(target: string): Promise<Checked> {
  const handle = await open(target, HOW);
  try {
    const found = await handle.stat({ bigint: true });
    await stillThere(target, handle, found);
    return { handle, found };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export async function stillThere(target: string, handle: FileHandle, found: BigIntStats): Promise<void> {
  const [now, there, known] = await Promise.all([
    realpath(target),
    stat(target, { bigint: true }),
    pathOfHandle(handle.fd),
  ]);
  if (now !== target || there.dev !== found.dev || there.ino !== found.ino || (known ?? target) !== target)
    throw changed();
}
