import { isRecord, oneOf } from "#shared/readers.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";

const CONNECTOR_FRESHNESS_MAX_ERROR_BYTES = 512;

const kind = oneOf("aborted", "unauthorized", "limit_exceeded", "server", "timeout", "network", "unknown");
export type ConnectorFreshnessError = {
  kind: NonNullable<ReturnType<typeof kind>>;
  /** Without secrets, and short. */
  diagnostic: string;
  retryable: boolean;
  status?: number;
};

/** What is too large is refused whole. */
export class ConnectorLimitError extends Error {
  readonly code = "LIMIT_EXCEEDED";
}

const isKnown = (error: unknown): error is ConnectorFreshnessError =>
  isRecord(error) &&
  kind(error["kind"]) !== undefined &&
  typeof error["diagnostic"] === "string" &&
  typeof error["retryable"] === "boolean";

/** The failure's own code, wherever it has it. */
export function errorCode(error: unknown): string | undefined {
  const of = (value: unknown) =>
    isRecord(value) || value instanceof Error
      ? [(value as { code?: unknown }).code, (value as { error?: unknown }).error]
      : [];
  const found = [...of(error), ...of((error as { data?: unknown } | undefined)?.data)].find(
    (value) => typeof value === "string" && value.trim(),
  );
  return (found as string | undefined)?.trim().toUpperCase();
}

export function classifyConnectorFreshnessError(error: unknown): ConnectorFreshnessError {
  if (isKnown(error)) return error;
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  const { status } = (error ?? {}) as { status?: unknown };
  const httpStatus = typeof status === "number" && status > 0 ? status : undefined;
  const [found, retryable] = kindOf(error, message.toLowerCase(), httpStatus);
  return {
    kind: found,
    diagnostic: cutToBytes(redactConnectorSecretText(message), CONNECTOR_FRESHNESS_MAX_ERROR_BYTES),
    retryable,
    ...(httpStatus !== undefined && { status: httpStatus }),
  };
}

function kindOf(error: unknown, message: string, status = 0): [ConnectorFreshnessError["kind"], boolean] {
  const name = error instanceof Error || error instanceof DOMException ? error.name.toLowerCase() : "";
  const says = (...words: string[]) => words.some((word) => message.includes(word));
  // Some say "aborted due to timeout", and nobody has cancelled those.
  const isLate = name === "timeouterror" || says("timeout", "timed out");
  if (!isLate && (name === "aborterror" || says("aborted"))) return ["aborted", false];
  if (status === 401 || message === "session_expired") return ["unauthorized", false];
  if (errorCode(error) === "LIMIT_EXCEEDED") return ["limit_exceeded", false];
  if (status === 429 || status >= 500) return ["server", true];
  if (isLate) return ["timeout", true];
  if (error instanceof TypeError || says("network error", "failed to fetch", "offline")) return ["network", true];
  return ["unknown", false];
}

const encoder = new TextEncoder();

function cutToBytes(text: string, most: number): string {
  if (text.length * 3 <= most) return text;
  const { read } = encoder.encodeInto(text, new Uint8Array(most));
  return text.slice(0, read);
}
