import * as files from "node:fs";
import * as promised from "node:fs/promises";
import { onceFree, onceFreeNow } from "#shared/held-files.ts";

/** Gives a file or folder its name, also when another program holds it for a moment. */
export const rename = (from: string, to: string): Promise<void> =>
  onceFree(process.platform, () => promised.rename(from, to));

/** The same for those that can't wait. */
export const renameSync = (from: string, to: string): void =>
  onceFreeNow(process.platform, () => files.renameSync(from, to));
