/** What the device's import service refuses with. */
export const DEVICE_CODES = {
  INVALID_PARAMS: 83_001,
  SOURCE_NOT_FOUND: 83_002,
  SOURCE_MISSING: 83_003,
  ROOT_UNAVAILABLE: 83_004,
  RUN_NOT_FOUND: 83_005,
  RUN_FINISHED: 83_006,
  MANIFEST_TOO_LARGE: 83_007,
  BAD_REL: 83_008,
  IMPORT_IN_PROGRESS: 83_009,
} as const;

/** A refusal that the pages know by its code. */
export class AgentContextError extends Error {
  override name = "AgentContextError";
  readonly code: string;

  constructor(code: string, detail = "") {
    super(detail ? `${code}: ${detail}` : code);
    this.code = code;
  }
}

/** A call to the device that failed: with the device's code, an HTTP status, or 0 when no answer counts. */
export class ContextImportApiError extends Error {
  override name = "ContextImportApiError";
  readonly code: number;
  readonly httpStatus: number | undefined;

  constructor(code: number, message: string, httpStatus?: number) {
    super(message);
    this.code = code;
    this.httpStatus = httpStatus;
  }
}

const NAMES = new Map<number, string>([
  ...Object.entries(DEVICE_CODES).map(([name, code]) => [code, name] as const),
  [0, "NETWORK_ERROR"],
  [401, "UNAUTHORIZED"],
  [403, "UNAUTHORIZED"],
  [404, "UNSUPPORTED"],
  [405, "UNSUPPORTED"],
]);

export function mapApiError(error: unknown): AgentContextError {
  if (error instanceof AgentContextError) return error;
  if (!(error instanceof ContextImportApiError)) return new AgentContextError("INTERNAL", String(error));
  return new AgentContextError(NAMES.get(error.code) ?? `SERVER_${error.code}`, error.message);
}
