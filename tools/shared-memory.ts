import { copyFileSync, globSync, mkdirSync, rmSync, statSync, utimesSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { renameSync } from "#platform/rename.ts";

const MONTH = 30 * 86_400_000;

/** A folder that all work trees and clones of this computer share. */
export const sharedMemory = (name: string): string =>
  join(process.env["XDG_CACHE_HOME"] ?? join(homedir(), ".cache"), `morvane-tolv-${name}`);

/** Makes room for more: what nobody has needed for a month goes. */
export function openSharedMemory(folder: string): void {
  mkdirSync(folder, { recursive: true });
  for (const old of globSync("*", { cwd: folder }).map((name) => join(folder, name)))
    if ((statSync(old, { throwIfNoEntry: false })?.mtimeMs ?? 0) < Date.now() - MONTH) rmSync(old, { force: true });
}

/** False when it isn't there. Whoever is broken off, or looks meanwhile, never has half a file. */
export function copyWhole(from: string, to: string): boolean {
  const part = `${to}.${process.pid}.part`;
  try {
    mkdirSync(dirname(to), { recursive: true });
    copyFileSync(from, part);
    renameSync(part, to);
    const now = new Date();
    utimesSync(from, now, now);
    return true;
  } catch {
    rmSync(part, { force: true });
    return false;
  }
}
