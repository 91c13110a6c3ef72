import { LocalHttpError, LocalServerError, LocalTransportError } from "../local-server/index.ts";

/** What a device answers that has no models for this, or whose models don't run now. */
const AI_SEARCH_UNAVAILABLE_HTTP_STATUSES = new Set([404, 405, 501, 503]);
const AI_SEARCH_UNAVAILABLE_CODES = new Set<number | string>([404, 501, 503, 62_038, 62_095]);

/** Whether the device can't search by meaning right now, which is no trouble to speak of, or something went wrong. */
export function aiSearchFailureKind(error: unknown): "unavailable" | "error" {
  const isUnavailable = () => {
    if (error instanceof LocalServerError)
      return (
        AI_SEARCH_UNAVAILABLE_HTTP_STATUSES.has(error.httpStatus ?? 0) || AI_SEARCH_UNAVAILABLE_CODES.has(error.code)
      );
    if (error instanceof LocalHttpError) return AI_SEARCH_UNAVAILABLE_HTTP_STATUSES.has(error.httpStatus);
    if (error instanceof LocalTransportError)
      return error.transportCode === "timeout" && error.stage !== "connect" && error.requestMayHaveReachedServer;
    return error instanceof Error && / timed out after \d+ms$/.test(error.message);
  };
  return isUnavailable() ? "unavailable" : "error";
}
