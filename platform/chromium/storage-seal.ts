import { createHash } from "node:crypto";
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { removeFileSync } from "../remove-file.ts";
import { renameSync } from "../rename.ts";
import type { Log } from "../shell.ts";
import { setFolderAside } from "../state-file.ts";

const storageOf = (profile: string) => join(profile, "Default", "Local Storage", "leveldb");
const sealOf = (profile: string) => join(profile, "storage-seal");

/** Remembers what the pages' storage holds at a clean end. */
export function sealStorage(profile: string): void {
  const state = stateOf(storageOf(profile));
  if (state === undefined) return;
  try {
    writeFileSync(sealOf(profile), state);
  } catch {
    // On a full disk; the next start then takes this end for a crash, unless half a seal is left.
    rmSync(sealOf(profile), { force: true });
  }
}

/**
 * The browser throws storage away that it can't read, without a word. So what was changed since the clean end is
 * copied aside before the browser sees it. After a crash nobody can tell damage from news, and one copy is kept.
 */
export function setDamagedStorageAside(profile: string, log: Log): void {
  const storage = storageOf(profile);
  const sealed = read(sealOf(profile));
  // From here on the browser writes; only its next clean end makes a seal again.
  if (!setFolderAside(sealOf(profile))) removeFileSync(sealOf(profile));
  const found = stateOf(storage);
  if (found === undefined || found === sealed) return;
  const isCrash = sealed === undefined;
  const name = isCrash ? "storage after a crash" : `damaged storage ${new Date().toISOString().replaceAll(":", "-")}`;
  const aside = join(profile, name);
  const copy = `${aside}.new`;
  try {
    rmSync(copy, { recursive: true, force: true });
    cpSync(storage, copy, { recursive: true });
    rmSync(aside, { recursive: true, force: true });
    renameSync(copy, aside);
  } catch (error) {
    rmSync(copy, { recursive: true, force: true });
    log("error", "[shell] the pages' storage may be damaged, and no copy could be made", error);
    return;
  }
  if (isCrash) log("info", `[shell] the last run was broken off; the pages' storage as it was is in "${aside}"`);
  else log("error", `[shell] the pages' storage was damaged while the application was closed; a copy is in "${aside}"`);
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
