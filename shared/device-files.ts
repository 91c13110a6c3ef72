import { anything, filledText, flag, mapped, numeric, openRecord, optional, or, text, type ReadBy } from "./readers.ts";

/** Kinds of files, as their numbers travel. */
export const FileType = {
  Dir: 0,
  Image: 1,
  Video: 2,
  Audio: 3,
  Document: 4,
  Archive: 5,
  Application: 6,
  Torrent: 7,
  Other: 10,
} as const;
export type FileType = (typeof FileType)[keyof typeof FileType];

const seconds = or(numeric, 0);

/**
 * These signs turn letters or whole words behind them round, so that a program could be read as a picture: "Bill exe.pdf".
 * Only paths keep them.
 */
export const readableName = (name: string): string => name.replaceAll(/[\u202b\u202d\u202e\u2067\u2068]/g, "_");

/** A file or folder of a device. Times are seconds since 1970. */
export const nasFileItem = openRecord({
  filename: mapped(text(1024), readableName),
  /** Absolute; it tells files apart. */
  path: filledText(8192),
  is_dir: or(flag, false),
  size: or(numeric, 0),
  file_type: or(numeric, FileType.Other),
  created_at: seconds,
  updated_at: seconds,
  ctime: optional(numeric),
  mtime: optional(numeric),
  btime: optional(numeric),
  uni_key: optional(text(512)),
  thumbnail_url: optional(text(8192)),
  preview_text: optional(text()),
  tags: optional(anything),
  /** Listed without its size, kind and times. */
  stat_skipped: optional(flag),
});
export type NasFileItem = ReadBy<typeof nasFileItem>;

export const NasSpaceType = {
  User: 1,
  Agent: 2,
  External: 3,
  LocalContext: 4,
  AgentSpaceBase: 5,
  PortableMemory: 6,
  Records: 7,
} as const;

export const LocalTaskStatus = { Init: 0, Doing: 1, Pause: 2, Fail: 3, Cancel: 4, Finish: 5, FinishJump: 6 } as const;
export const LocalTaskType = { Copy: 1, Move: 2, Compress: 3, Decompress: 4 } as const;
export type LocalTaskType = (typeof LocalTaskType)[keyof typeof LocalTaskType];

/** What happens to a file whose name is taken in the folder that it comes into. */
export const SAME_NAME_MODES = { skip: 2, keep_both: 3, overwrite: 4 } as const;
export type SameNamePolicy = keyof typeof SAME_NAME_MODES;
