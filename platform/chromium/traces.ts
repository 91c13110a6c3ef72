import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { removeFileSync } from "../remove-file.ts";
import type { Log } from "../shell.ts";

/**
 * What pages delete stays readable in the browser's files until it happens to write those anew. After a sign-out it must
 * not: the mark stands in the profile until all of that is gone.
 */
const markOf = (profile: string) => join(profile, "traces");

const removeIn = (folder: string, isTrace: (name: string) => boolean): void => {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder).filter(isTrace))
    rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 5 });
};

/** While the browser runs. Copies of the pages' storage go at once, which makes room for the mark on a full disk. */
export function markTraces(profile: string): void {
  try {
    removeIn(profile, (name) => /storage after a crash|^damaged storage/.test(name));
  } finally {
    writeFileSync(markOf(profile), "");
  }
}

/** What the browser remembers by itself of the pages that were open, and of the pictures in them. */
const REMEMBERED = /^(Cache$|Sessions|Session Storage|History|Visited Links|Favicons|Shortcuts|Top Sites)/;

/** While no browser runs. What fails is tried again at the next start or end. */
export async function clearTraces(profile: string, log: Log): Promise<void> {
  if (!existsSync(markOf(profile))) return;
  try {
    markTraces(profile);
    const storage = join(profile, "Default", "Local Storage", "leveldb");
    try {
      if (existsSync(storage)) (await import("./rewrite-storage.ts")).rewriteStorage(storage);
    } finally {
      // A browser that was still ending has written these by now.
      removeIn(join(profile, "Default"), (name) => REMEMBERED.test(name));
    }
    removeFileSync(markOf(profile));
  } catch (error) {
    log("error", "[shell] deleted texts can still be read in the pages' storage", error);
  }
}
