import { isRecord } from "#shared/readers.ts";
import { captureClientLogScope, recordCapturedClientLog } from "#src/services/client-log/index.ts";
import type { DeviceResult } from "./request-path.ts";

/** Requests that carry the log itself aren't logged. */
const LOG_PATHS = "/api/v1/diagnostics/";

export type RequestOutcome = { result?: DeviceResult | undefined; error?: unknown };

/** One line about a request; it holds no address, body or token. */
function requestLine(method: string, startedAt: number, now: number, { result, error }: RequestOutcome) {
  const answer = result?.ok ? result : undefined;
  const header = (...names: string[]) => names.map((name) => answer?.headers[name]).find(Boolean);
  const code = isRecord(error) ? (error["code"] ?? error["transportCode"]) : undefined;
  const known = {
    status_code: answer?.status,
    // Most codes of a device are numbers; the log keeps this field only as a word.
    error_code: typeof code === "number" ? String(code) : code,
    request_id: header("x-request-id", "request-id"),
    trace_id: header("trace_id", "x-trace-id"),
  };
  return {
    method,
    duration_ms: Math.max(0, Math.round(now - startedAt)),
    success: error === undefined,
    ...Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined)),
  };
}

/** Notes who works with which device now. The result writes the line, once the request has ended. */
export function beginRequestLine(method: string, path: string): (outcome: RequestOutcome) => void {
  if (path.startsWith(LOG_PATHS)) return () => {};
  const scope = captureClientLogScope();
  const startedAt = Date.now();
  return (outcome) => {
    const [level, event] =
      outcome.error === undefined ? (["info", "completed"] as const) : (["warn", "failed"] as const);
    recordCapturedClientLog(
      scope,
      level,
      "http",
      `request.${event}`,
      requestLine(method, startedAt, Date.now(), outcome),
    );
  };
}
