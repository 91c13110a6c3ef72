import { createHash } from "node:crypto";
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Log } from "../shell.ts";

const storageOf = (profile: string) => join(profile, "Default", "Local Storage", "leveldb");
const sealOf = (profile: string) => join(profile, "storage-seal");

/** Remembers what the pages' storage holds at a clean end. */
export function sealStorage(profile: string): void {
  const state = stateOf(storageOf(profile));
  if (state !== undefined) writeFileSync(sealOf(profile), state);
}

/**
 * The browser throws storage away that it can't read, without a word. So what was changed since the clean end is
 * copied aside before the browser sees it.
 */
export function setDamagedStorageAside(profile: string, log: Log): void {
  const storage = storageOf(profile);
  const sealed = read(sealOf(profile));
  // From here on the browser writes; only its next clean end makes a seal again.
  rmSync(sealOf(profile), { force: true });
  if (sealed === undefined || sealed === stateOf(storage)) return;
  const aside = join(profile, `damaged storage ${new Date().toISOString().replaceAll(":", "-")}`);
  cpSync(storage, aside, { recursive: true });
  log("error", `[shell] the pages' storage was damaged while the application was closed; a copy is in "${aside}"`);
}

function stateOf(folder: string): string | undefined {
  try {
    const hash = createHash("sha256");
    for (const name of readdirSync(folder).sort()) {
      // The database's own notes and lock say nothing about its content.
      if (!name.startsWith("LO")) hash.update(`${name}\n`).update(readFileSync(join(folder, name)));
    }
    return hash.digest("hex");
  } catch {
    return undefined;
  }
}

function read(file: string): string | undefined {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return undefined;
  }
}
