import { randomBytes } from "node:crypto";
import { readdirSync, rmSync } from "node:fs";
import { mkdir, open, rm } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { rename } from "#platform/rename.ts";
import { InTurn } from "#shared/in-turn.ts";

const writes = new InTurn();

/** Writes JSON so that a reader, also one after a crash, sees the old or the new file and never a part of one. */
export async function writeJsonAtomic(path: string, value: unknown): Promise<void> {
  const json = JSON.stringify(value) as string | undefined;
  if (json === undefined) throw new TypeError("The value has no JSON form");
  await writeAtomic(path, json);
}

/** The same for any content. Writes to one path happen in the order of the calls. `tag` marks the unfinished file. */
export function writeAtomic(path: string, content: string | Uint8Array, tag?: string): Promise<void> {
  return writes.run(resolve(path), async () => {
    await mkdir(dirname(path), { recursive: true });
    const temporary = createSiblingTemporaryPath(path, tag);
    try {
      const file = await open(temporary, "wx", 0o600);
      try {
        await file.writeFile(content);
        // Without this a power failure after the rename can leave an empty file under the final name.
        await file.sync();
      } finally {
        await file.close();
      }
      await rename(temporary, path);
    } catch (error) {
      await removeTemporaryFile(temporary);
      throw error;
    }
  });
}

/** Where to build up a file that will replace `path`: on the same volume, so that the last step is a plain rename. */
export function createSiblingTemporaryPath(path: string, tag?: string): string {
  // The target's own name may be as long as names can be.
  const begin = Array.from(basename(path)).slice(0, 40).join("");
  const name = `${begin}.${tag ? `${tag}.` : ""}${process.pid}.${randomBytes(4).toString("hex")}.tmp`;
  return join(dirname(path), name);
}

/**
 * Removes what earlier runs had begun to write when they were killed. It has the words of the file itself, which may be gone
 * by now. For the start, before anything is written.
 */
export function removeUnfinished(folder: string): void {
  try {
    const left = readdirSync(folder).filter((name) => /\.\d+\.[\da-f]{8}\.tmp$/.test(name));
    for (const name of left) rmSync(join(folder, name), { force: true });
  } catch {
    // The next start tries it again.
  }
}

/** Never fails; a left-over file isn't worth losing the error that led here. */
export async function removeTemporaryFile(path: string): Promise<void> {
  await rm(path, { force: true }).catch(() => {});
}
