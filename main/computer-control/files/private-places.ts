import { opendir } from "node:fs/promises";
import { join } from "node:path";
import { privateComputerPath } from "../private-paths.ts";

const DEEPEST = 3;
const MOST_ENTRIES = 20_000;

/** Whether keys, passwords or letters seem to lie in a folder. Looks not very deep, and not for long. */
export async function holdsPrivatePlaces(folder: string): Promise<boolean> {
  if (privateComputerPath(folder)) return true;
  let left = MOST_ENTRIES;
  let level = [folder];
  for (let depth = 0; depth < DEEPEST && level.length; depth++) {
    const below: string[] = [];
    for (const path of level) {
      const entries = await opendir(path).catch(() => undefined);
      if (!entries) continue;
      for await (const entry of entries) {
        if (left-- === 0) return false;
        const inner = join(path, entry.name);
        if (privateComputerPath(inner)) return true;
        if (entry.isDirectory()) below.push(inner);
      }
    }
    level = below;
  }
  return false;
}
