import * as files from "node:fs";
import * as promised from "node:fs/promises";
import { isHeld, onceFree, PAUSES_FOR_HELD_FILES } from "#shared/held-files.ts";

/** Gives a file or folder its name, also when another program holds it for a moment. */
export const rename = (from: string, to: string): Promise<void> =>
  onceFree(process.platform, () => promised.rename(from, to));

/** The same for those that can't wait. */
export function renameSync(from: string, to: string): void {
  for (const pause of PAUSES_FOR_HELD_FILES) {
    try {
      files.renameSync(from, to);
      return;
    } catch (error) {
      if (!isHeld(error, process.platform)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
  files.renameSync(from, to);
}
