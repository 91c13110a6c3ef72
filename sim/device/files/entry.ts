import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { posix } from "node:path";
import { kindOf } from "./kinds.ts";

export type FileEntry = {
  filename: string;
  path: string;
  is_dir: boolean;
  size: number;
  file_type: number;
  created_at: number;
  updated_at: number;
  mtime: number;
};

export function entryFrom(path: string, stats: Stats): FileEntry {
  const is_dir = stats.isDirectory();
  const changed = Math.floor(stats.mtimeMs / 1000);
  return {
    filename: posix.basename(path),
    path,
    is_dir,
    size: is_dir ? 0 : stats.size,
    file_type: is_dir ? 0 : kindOf(path),
    // What was copied here may have been made long before.
    created_at: Math.min(Math.floor(stats.birthtimeMs / 1000), changed),
    updated_at: changed,
    mtime: changed,
  };
}

/** The name by which a device streams a film. */
export const uniKeyOf = (path: string): string => createHash("sha1").update(path).digest("hex").slice(0, 16);
