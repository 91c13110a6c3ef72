import { LOCAL_FILE_ERROR_CODES, type LocalFileErrorCode } from "#shared/memory/local-file-codes.ts";
import { isOneOf } from "#shared/readers.ts";

const NATIVE_CODES: Record<string, LocalFileErrorCode> = {
  EACCES: "local-permission-denied",
  EPERM: "local-permission-denied",
  EROFS: "local-read-only",
  ENOENT: "local-file-missing",
  ENOTDIR: "local-path-invalid",
  EISDIR: "local-path-invalid",
  ENAMETOOLONG: "local-path-invalid",
  EINVAL: "local-path-invalid",
  ELOOP: "local-path-invalid",
  EEXIST: "local-file-exists",
  ENOSPC: "local-disk-full",
  EDQUOT: "local-disk-full",
  EFBIG: "local-file-too-large",
  EBUSY: "local-file-busy",
  ETXTBSY: "local-file-busy",
  EMFILE: "local-too-many-files",
  ENFILE: "local-too-many-files",
  EIO: "local-disk-failed",
  ENOMEM: "local-memory-exhausted",
};

/** Failures that this room names itself. */
const OWN_CODES = [
  "source-changed",
  "export-size-limit",
  "export-event-limit",
  "export-cancelled",
  "export-failed",
  "journal-line-too-large",
  "journal-not-written",
  "journal-queue-full",
  "sync-identity-invalid",
  "invalid-date",
  "invalid-cursor",
  "invalid-record",
  "record-changed",
  "file-job-failed",
] as const;

/** A stable word for a failure. What the error itself says can hold captured text, paths or credentials. */
export function localFileFailureCode(error: unknown, fallback: string): string {
  if (typeof error !== "object" || error === null) return fallback;
  const { code, message } = error as { code?: unknown; message?: unknown };
  if (typeof code === "string" && Object.hasOwn(NATIVE_CODES, code)) return NATIVE_CODES[code] ?? fallback;
  if (isOneOf([...OWN_CODES, ...LOCAL_FILE_ERROR_CODES], message)) return message;
  if (error instanceof RangeError && message === "Array buffer allocation failed") return "local-memory-exhausted";
  if (error instanceof RangeError && message === "Invalid string length") return "local-runtime-limit";
  return fallback;
}
