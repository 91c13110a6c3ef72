export type StageCode =
  | "SOURCE_MISSING"
  | "SOURCE_UNREADABLE"
  | "SOURCE_INCOMPLETE"
  | "LOCAL_DISK_FULL"
  | "REDACT_FAILED"
  | "STAGE_FAILED";

const CODES: Record<string, StageCode> = {
  ENOENT: "SOURCE_MISSING",
  ENOTDIR: "SOURCE_MISSING",
  EACCES: "SOURCE_UNREADABLE",
  EPERM: "SOURCE_UNREADABLE",
  EBUSY: "SOURCE_UNREADABLE",
  ELOOP: "SOURCE_UNREADABLE",
  EISDIR: "SOURCE_UNREADABLE",
  ENOSPC: "LOCAL_DISK_FULL",
  EDQUOT: "LOCAL_DISK_FULL",
};

/** Why there is no copy of a session; the code tells whose fault it is. */
export class StageError extends Error {
  override name = "StageError";
  readonly code: StageCode;

  constructor(code: StageCode, detail: string) {
    super(detail);
    this.code = code;
  }
}

export function toStageError(error: unknown): StageError {
  if (error instanceof StageError) return error;
  const { code, name } = (error instanceof Error ? error : {}) as Partial<NodeJS.ErrnoException>;
  const known = /^(ERR_)?(ZSTD|ZLIB|Z_)/.test(code ?? "") ? "REDACT_FAILED" : CODES[code ?? ""];
  return new StageError(known ?? "STAGE_FAILED", code ?? name ?? "unknown");
}
