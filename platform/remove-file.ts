import { unlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { onceFree, onceFreeNow } from "#shared/held-files.ts";

/** Deletes a file, also when another program holds it for a moment. One that isn't there is as good as gone. */
export const removeFile = (path: string): Promise<void> => onceFree(process.platform, () => rm(path, { force: true }));

/** The same for those that can't wait. */
export function removeFileSync(path: string): void {
  try {
    onceFreeNow(process.platform, () => unlinkSync(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
}
