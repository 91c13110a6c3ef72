import * as files from "node:fs/promises";
import { onceFree } from "#shared/held-files.ts";

/** Gives a file or folder its name, also when another program holds it for a moment. */
export const rename = (from: string, to: string): Promise<void> =>
  onceFree(process.platform, () => files.rename(from, to));
