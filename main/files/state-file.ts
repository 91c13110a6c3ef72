import { randomBytes } from "node:crypto";
import { renameSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { Log } from "#platform/shell.ts";
import { readJson, type Reader } from "#shared/readers.ts";
import { writeJsonAtomic } from "./atomic-file.ts";

/** Small state that the host keeps in a file of its own. */
export type StateFile<T> = {
  /** Undefined when nothing usable is stored. */
  read(): Promise<T | undefined>;
  write(value: T): Promise<void>;
};

/** What can't be read isn't overwritten by the next write: the damaged file keeps its content under another name. */
export function stateFile<T>(path: string, reader: Reader<T>, log: Log): StateFile<T> {
  return {
    async read() {
      const stored = await readFile(path, "utf8").catch((error: NodeJS.ErrnoException) => {
        if (error.code === "ENOENT") return undefined;
        throw error;
      });
      if (stored === undefined) return undefined;
      const value = readJson(stored, reader);
      if (value === undefined) setAside(path, log);
      return value;
    },
    write: (value) => writeJsonAtomic(path, value),
  };
}

/** Keeps the content of a damaged file from the next write. */
export function setAside(path: string, log: Log): void {
  const aside = `${path}.damaged-${Date.now()}-${randomBytes(2).toString("hex")}`;
  renameSync(path, aside);
  log("error", `[files] a damaged state file was set aside as ${aside}`);
}
