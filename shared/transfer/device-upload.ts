import { count, filledText, openRecord, optional, flag, text } from "../readers.ts";

/** The device's resumable upload: raw bytes in pieces, which it puts together below a key. */
export const UPLOAD_PATH = "/api/v1/file/upload";
export const LONGEST_PIECE = 32 * 1024 * 1024;
/** The piece doesn't begin where the device's part ends; the answer says where that is. */
export const WRONG_OFFSET = 64_010;

export const uploadAnswer = openRecord({
  received: optional(count),
  /** Where the whole file came to lie. */
  path: optional(filledText(32_768)),
  filename: optional(text(4096)),
  size: optional(count),
  skipped: optional(flag),
});
