/** What the system says about a file, in words that may leave this computer. */
export const LOCAL_FILE_ERROR_CODES = [
  "local-permission-denied",
  "local-read-only",
  "local-file-missing",
  "local-path-invalid",
  "local-file-exists",
  "local-disk-full",
  "local-file-too-large",
  "local-file-busy",
  "local-too-many-files",
  "local-disk-failed",
  "local-memory-exhausted",
  "local-runtime-limit",
] as const;
export type LocalFileErrorCode = (typeof LOCAL_FILE_ERROR_CODES)[number];
