import type { Reply } from "../http/serve.ts";

export const ok = (data: unknown = {}): Reply => ({ status: 200, json: { code: 200, msg: "", data } });

type Refusal = {
  /** The envelope's code; the HTTP status when absent. */
  code?: number;
  data?: unknown;
  type?: string;
  reason?: string;
  /** Whether the client may try again, as the device judges it. */
  failure?: { last_error_class: string; last_error_retry: "retry_now" | "no_retry" | "action_then_retry" };
  headers?: Record<string, string>;
};

export function refusal(status: number, msg: string, more: Refusal = {}): Reply {
  const { code = status, data, type, reason, failure, headers } = more;
  return {
    status,
    ...(headers && { headers }),
    json: {
      code,
      msg,
      ...(data !== undefined && { data }),
      ...(type !== undefined && { error: { type, code: reason ?? type } }),
      ...(failure && { failure }),
    },
  };
}

/** The gateway in front of the device speaks for services that aren't up. */
export const gatewayRefusal = (code: "UPSTREAM_UNAVAILABLE" | "DRAINING"): Reply => ({
  status: 503,
  json: { error: { code, message: code === "DRAINING" ? "the device is shutting down" : "the device is starting" } },
});

export const notFound = (msg: string): Reply => refusal(404, msg, { type: "not_found" });

export const sessionGone = refusal(404, "conversation not found", {
  code: 20007,
  data: { failure_code: "session_gone" },
  type: "not_found",
  reason: "conversation_not_found",
});
