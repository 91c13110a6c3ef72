import {
  count,
  constant,
  dictionary,
  either,
  finite,
  flag,
  oneOf,
  optional,
  record,
  text,
  type ReadBy,
} from "./readers.ts";

/** How one HTTP exchange with a device ended, whoever carried it: the host or the page itself. */
export const transportCode = oneOf(
  "timeout",
  "connection_refused",
  "connection_reset",
  "host_not_found",
  "network_unreachable",
  "browser_blocked_or_offline",
  "response_too_large",
  "invalid_response",
  "renderer_destroyed",
  "unknown",
);
export type TransportCode = ReadBy<typeof transportCode>;

/** How far the exchange had come when it failed; "request" is from the connection to the answer's headers. */
const transportStage = oneOf("connect", "request", "response_body", "unknown");
export type TransportStage = ReadBy<typeof transportStage>;

const LONGEST_TEXT = 96 * 1024 * 1024;

/** The server answered, with whatever HTTP status. */
const localHttpAnswer = record({
  ok: constant(true),
  status: count,
  headers: dictionary(text(65_536), 256),
  body: text(LONGEST_TEXT),
  /** In place of `body` when "base64" was asked for. */
  bodyBase64: optional(text(LONGEST_TEXT)),
  /** The body goes on; this is its beginning. */
  truncated: optional(flag),
  elapsedMs: finite,
});
export type LocalHttpAnswer = ReadBy<typeof localHttpAnswer>;

export const localHttpFailure = record({
  ok: constant(false),
  error: text(65_536),
  errorCode: transportCode,
  errorStage: transportStage,
  /** False only when it is certain that the server saw nothing. True for a write: nobody knows whether it ran. */
  requestMayHaveReachedServer: flag,
  elapsedMs: finite,
});
export type LocalHttpFailure = ReadBy<typeof localHttpFailure>;

export type LocalHttpResult = LocalHttpAnswer | LocalHttpFailure;
export const localHttpResult = either(localHttpAnswer, localHttpFailure);

/** Changes nothing on the device, so that it may be sent again. */
export const isRead = (method: string): boolean => method === "GET" || method === "HEAD";

/** What a request has when its caller names no time limit of its own. */
export const DEVICE_HTTP_TIMEOUT_MS = 10_000;
