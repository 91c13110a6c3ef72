import { randomBytes } from "node:crypto";
import { closeSync, fsyncSync, lstatSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { count, type Reader, readJson, record } from "#shared/readers.ts";
import { removeFileSync } from "./remove-file.ts";
import { renameSync } from "./rename.ts";
import type { Log } from "./shell.ts";

/** Small state in a file of its own, read and written at once: its users can't wait. */
export type StateFile<T> = {
  /** Undefined when nothing usable is there. Never fails. */
  read(): T | undefined;
  /** Whether anything is there, readable or not. */
  exists(): boolean;
  /** Whoever reads later, also after a crash, sees the old or the new content and never a part of one. */
  write(content: string): void;
  /** Needs no room on the disk. */
  remove(): void;
};

/** Where something that can't be used keeps its content. */
export const asideOf = (path: string): string => `${path}.damaged-${Date.now()}-${randomBytes(2).toString("hex")}`;

/** Moves a folder away that stands where a file should be. False for anything else, which somebody may be using. */
export function setFolderAside(path: string): boolean {
  try {
    // Windows would move a file, too, in spite of the slash.
    if (!lstatSync(path).isDirectory()) return false;
    renameSync(`${path}/`, asideOf(path));
    return true;
  } catch {
    return false;
  }
}

/** The same for a record that is kept as JSON. */
export function jsonStateFile<T>(path: string, reader: Reader<T>, log: Log) {
  const file = stateFile(path, (stored) => readJson(stored, reader), log);
  return { ...file, write: (value: T) => file.write(JSON.stringify(value)) };
}
export type JsonStateFile<T> = ReturnType<typeof jsonStateFile<T>>;

const DAMAGED = new Error("it is damaged");
const UNREAD = new Error("it couldn't be read before");

/** What can't be read isn't overwritten: it keeps its content under another name. */
export function stateFile<T>(path: string, reads: (stored: string) => T | undefined, log: Log): StateFile<T> {
  /** Whoever writes next has taken it for nothing, though it may be whole. */
  let isUnread = false;
  /** Throws when something is there that can't be read. */
  const look = (): T | undefined => {
    let stored: string;
    try {
      stored = readFileSync(path, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw error;
    }
    const value = reads(stored);
    if (value === undefined) throw DAMAGED;
    return value;
  };
  const setAside = (reason: unknown) => {
    const aside = asideOf(path);
    renameSync(path, aside);
    log("error", `[files] a state file that can't be read was set aside as ${aside}`, (reason as Error).message);
  };

  return {
    read() {
      isUnread = false;
      try {
        return look();
      } catch (error) {
        isUnread = error !== DAMAGED;
        try {
          // Without rights, or while the disk fails, it may be whole, and readable the next time.
          if (error === DAMAGED) setAside(error);
          else log("error", `[files] ${path} can't be read`, (error as Error).message);
        } catch (failure) {
          log("error", `[files] ${path} is damaged`, failure);
        }
        return undefined;
      }
    },
    exists() {
      try {
        return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
      } catch {
        return true;
      }
    },
    write(content) {
      mkdirSync(dirname(path), { recursive: true });
      const temporary = `${path}.${process.pid}.${randomBytes(4).toString("hex")}.tmp`;
      try {
        const file = openSync(temporary, "wx", 0o600);
        try {
          writeFileSync(file, content);
          // Without this a power failure after the rename can leave an empty file under the final name.
          fsyncSync(file);
        } finally {
          closeSync(file);
        }
        try {
          if (look() !== undefined && isUnread) throw UNREAD;
        } catch (error) {
          setAside(error);
        }
        renameSync(temporary, path);
        isUnread = false;
      } catch (error) {
        rmSync(temporary, { force: true });
        throw error;
      }
    },
    remove: () => removeFileSync(path),
  };
}

/**
 * The same in two files. The last whole state survives even when one of them is damaged, or when its writing was cut at
 * any moment.
 */
export function jsonFileKeptTwice<T>(path: string, reader: Reader<T>, log: Log): JsonStateFile<T> {
  const stamped = record({ revision: count, value: reader });
  const either: Reader<{ revision: number; value: T }> = (stored) => {
    const known = stamped(stored);
    if (known) return known;
    // As it was written before there were two.
    const value = reader(stored);
    return value === undefined ? undefined : { revision: 0, value };
  };
  const file = jsonStateFile(path, either, log);
  const copy = jsonStateFile(`${path}.bak`, either, log);
  const newest = () => {
    const [one, other] = [file.read(), copy.read()];
    return one && other ? (other.revision > one.revision ? other : one) : (one ?? other);
  };
  let revision: number | undefined;
  return {
    read: () => newest()?.value,
    exists: () => file.exists() || copy.exists(),
    write(value) {
      revision = (revision ?? newest()?.revision ?? 0) + 1;
      copy.write({ revision, value });
      try {
        file.write({ revision, value });
      } catch (error) {
        log("warning", `[files] ${path} is kept in its copy alone`, (error as Error).message);
      }
    },
    remove() {
      file.remove();
      copy.remove();
    },
  };
}
